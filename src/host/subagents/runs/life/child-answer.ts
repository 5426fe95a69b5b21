const MAX_ANSWER = 128_000;

/** The end of a text, as much of it as is kept. */
export const lastOf = (text: string) => (text.length > MAX_ANSWER ? text.slice(-MAX_ANSWER) : text);

/** Sets one part of the child's answer; older parts make room for it. */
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
