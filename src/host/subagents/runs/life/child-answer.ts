const MAX_ANSWER = 128_000;

/** The end of a text, up to the length that is kept. */
export const lastOf = (text: string) => (text.length > MAX_ANSWER ? text.slice(-MAX_ANSWER) : text);

/** Stores one part of the child's answer, and drops older parts to make room. */
export function keepPart(parts: Map<string, string>, id: string, text: string): void {
  parts.set(id, lastOf(text));
  let size = 0;
  for (const part of parts.values()) size += part.length;
  for (const [other, part] of parts) {
    if (size <= MAX_ANSWER) return;
    if (other === id) continue;
    parts.delete(other);
    size -= part.length;
  }
}
