import { cutText } from "../../../../shared/text/cut-text.ts";

const MAX_ANSWER = 128_000;
const MAX_FOR_PARENT = 16_000;
const BEGINNING = 4000;

/** The end of a text, up to the length that is kept. */
export const lastOf = (text: string) => (text.length > MAX_ANSWER ? text.slice(-MAX_ANSWER) : text);

/** What a child says, by message. */
export class ChildAnswer {
  readonly #parts = new Map<string, string>();
  #size = 0;

  get texts(): string[] {
    return [...this.#parts.values()];
  }

  grow(id: string, text: string): void {
    this.keep(id, (this.#parts.get(id) ?? "") + text);
  }

  /** Stores one part, and drops older parts to make room. */
  keep(id: string, text: string): void {
    const kept = lastOf(text);
    this.#size += kept.length - (this.#parts.get(id)?.length ?? 0);
    this.#parts.set(id, kept);
    for (const [other, part] of this.#parts) {
      if (this.#size <= MAX_ANSWER) return;
      if (other === id) continue;
      this.#parts.delete(other);
      this.#size -= part.length;
    }
  }
}

/** The answer as the parent's agent gets it. Of a long one the middle is left out, since the conclusion comes last. */
export function answerForParent(text: string): string {
  if (text.length <= MAX_FOR_PARENT) return text;
  const note = "[Result truncated. Open subagent details for the complete transcript.]";
  // Half a character would make some model servers refuse the request.
  const end = text.slice(BEGINNING - MAX_FOR_PARENT).replace(/^[\udc00-\udfff]/, "");
  return `${cutText(text, BEGINNING)}\n\n${note}\n\n${end}`;
}
