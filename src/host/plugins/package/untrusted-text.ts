import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { UNSAFE_TEXT } from "../../../shared/text/unsafe-text.ts";

// Texts that the makers of plugins and marketplaces wrote.

const MAX_TEXT_LENGTH = 1024;
const MAX_NAME_LENGTH = 200;
export const MAX_STRING_LENGTH = 4096;

/** On one line and free of what would show it other than it is; absent when nothing is left or it is too long. */
export function safeText(value: unknown, maximum = MAX_TEXT_LENGTH): string | undefined {
  const text = (asString(value) ?? "").replace(/\s+/g, " ").trim();
  return text !== "" && text.length <= maximum && !UNSAFE_TEXT.test(text) ? text : undefined;
}

/** Kept as it was written; absent when it says nothing, is too long or holds what a text must not. */
export function boundedString(value: unknown): string | undefined {
  const text = asString(value);
  return text !== null && isPlain(text) ? text : undefined;
}

export const isPlain = (text: string, maximum = MAX_STRING_LENGTH) =>
  text.length <= maximum && !UNSAFE_TEXT.test(text);

/** Who made it: a name, or a record with one. */
export const authorName = (value: unknown) =>
  safeText(typeof value === "string" ? value : asRecord(value)?.name, MAX_NAME_LENGTH);
