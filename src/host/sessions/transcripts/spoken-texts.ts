import type { SpokenText } from "./spoken-text.ts";

const MAX_BYTES = 64 * 1024 * 1024;

/** The texts of the last searched conversations, valid while their files are unchanged. */
export class SpokenTexts {
  /** The most recently used one is last. */
  readonly #texts = new Map<string, { stamp: string; text: SpokenText }>();
  #bytes = 0;
  /** Each letter typed begins a search, which would read all conversations again beside the one before. */
  readonly #reading = new Map<string, Promise<SpokenText>>();

  async get(
    file: string,
    { size, mtimeMs }: { size: number; mtimeMs: number },
    read: () => Promise<SpokenText>,
  ): Promise<SpokenText> {
    const stamp = `${size} ${mtimeMs}`;
    const known = this.#texts.get(file);
    const text = known?.stamp === stamp ? known.text : await this.#readOnce(`${stamp} ${file}`, read);
    this.#remove(file);
    this.#texts.set(file, { stamp, text });
    this.#bytes += text.folded.length;
    for (const oldest of this.#texts.keys()) {
      if (this.#bytes <= MAX_BYTES) break;
      this.#remove(oldest);
    }
    return text;
  }

  #readOnce(name: string, read: () => Promise<SpokenText>): Promise<SpokenText> {
    const reading = this.#reading.get(name) ?? read().finally(() => this.#reading.delete(name));
    this.#reading.set(name, reading);
    return reading;
  }

  #remove(file: string): void {
    this.#bytes -= this.#texts.get(file)?.text.folded.length ?? 0;
    this.#texts.delete(file);
  }
}
