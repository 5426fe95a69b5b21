import type { SpokenText } from "./spoken-text.ts";

const MAX_BYTES = 64 * 1024 * 1024;

/** The texts of the last searched conversations, valid while their files are unchanged. */
export class SpokenTexts {
  /** The most recently used one is last. */
  readonly #texts = new Map<string, { stamp: string; text: SpokenText }>();
  #bytes = 0;

  async get(
    file: string,
    { size, mtimeMs }: { size: number; mtimeMs: number },
    read: () => Promise<SpokenText>,
  ): Promise<SpokenText> {
    const stamp = `${size} ${mtimeMs}`;
    const known = this.#texts.get(file);
    const text = known?.stamp === stamp ? known.text : await read();
    this.#remove(file);
    this.#texts.set(file, { stamp, text });
    this.#bytes += text.folded.length;
    for (const oldest of this.#texts.keys()) {
      if (this.#bytes <= MAX_BYTES) break;
      this.#remove(oldest);
    }
    return text;
  }

  #remove(file: string): void {
    this.#bytes -= this.#texts.get(file)?.text.folded.length ?? 0;
    this.#texts.delete(file);
  }
}
