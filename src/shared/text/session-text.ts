import { boundedUtf8Size } from "./utf8-size.ts";

/** The rules for a text in a session's record. */
export interface SessionTextPolicy {
  maxCodePoints: number;
  /** "normalize" keeps line breaks, as LF only. */
  lineBreaks: "forbid" | "normalize";
}

/** Names that would reach an object's prototype when used as a key. */
export const RESERVED_SESSION_IDS: readonly string[] = ["__proto__", "constructor", "prototype"];

/** The unchanged text if it is well-formed, not too long and not blank. */
export function parseSessionText(value: unknown, policy: SessionTextPolicy): string | undefined {
  if (typeof value !== "string") return undefined;
  let count = 0;
  for (let index = 0; index < value.length; index++) {
    const codePoint = value.codePointAt(index) ?? 0;
    if (codePoint > 0xffff) index++;
    count++;
    const loneSurrogate = codePoint >= 0xd800 && codePoint <= 0xdfff;
    if (count > policy.maxCodePoints || loneSurrogate) return undefined;
    if (hasForbiddenCodePoint(codePoint, policy.lineBreaks)) return undefined;
  }
  const text = policy.lineBreaks === "normalize" ? value.replace(/\r\n?/g, "\n") : value;
  return text.trim() === "" ? undefined : text;
}

/** Control characters, separators, and marks that change a text's direction. */
function hasForbiddenCodePoint(codePoint: number, lineBreaks: SessionTextPolicy["lineBreaks"]): boolean {
  if (codePoint === 0x0a || codePoint === 0x0d) return lineBreaks === "forbid";
  return (
    codePoint <= 0x1f ||
    (codePoint >= 0x7f && codePoint <= 0x9f) ||
    codePoint === 0x061c ||
    codePoint === 0x200e ||
    codePoint === 0x200f ||
    (codePoint >= 0x2028 && codePoint <= 0x202e) ||
    (codePoint >= 0x2066 && codePoint <= 0x2069)
  );
}

/** The value if it is valid as a session id, else null. All ids from outside are checked with this. */
export function boundedSessionId(value: unknown, maximumBytes: number): string | null {
  if (typeof value !== "string" || value === "" || RESERVED_SESSION_IDS.includes(value)) return null;
  return boundedUtf8Size(value, maximumBytes) === null ? null : value;
}
