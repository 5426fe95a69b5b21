import { cutText } from "../../../../shared/text/cut-text.ts";

const MAX_ANSWER = 128_000;
const MAX_FOR_PARENT = 16_000;
const BEGINNING = 4000;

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

/** The answer as the parent's agent gets it. Of a long one the middle is left out, since the conclusion comes last. */
export function answerForParent(text: string): string {
  if (text.length <= MAX_FOR_PARENT) return text;
  const note = "[Result truncated. Open subagent details for the complete transcript.]";
  // Half a character would make some model servers refuse the request.
  const end = text.slice(BEGINNING - MAX_FOR_PARENT).replace(/^[\udc00-\udfff]/, "");
  return `${cutText(text, BEGINNING)}\n\n${note}\n\n${end}`;
}
