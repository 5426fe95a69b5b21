import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { UNSAFE_TEXT } from "../../../shared/text/unsafe-text.ts";

// Checks texts written by the makers of plugins and marketplaces.

const MAX_TEXT_LENGTH = 1024;
const MAX_NAME_LENGTH = 200;
export const MAX_STRING_LENGTH = 4096;

/** One line without characters that change how text appears; undefined when it is empty or too long. */
export function safeText(value: unknown, maximum = MAX_TEXT_LENGTH): string | undefined {
  const text = (asString(value) ?? "").replace(/\s+/g, " ").trim();
  return text !== "" && text.length <= maximum && !UNSAFE_TEXT.test(text) ? text : undefined;
}

/** The unchanged text; undefined when it is empty, too long or contains forbidden characters. */
export function boundedString(value: unknown): string | undefined {
  const text = asString(value);
  return text !== null && isPlain(text) ? text : undefined;
}

export const isPlain = (text: string, maximum = MAX_STRING_LENGTH) =>
  text.length <= maximum && !UNSAFE_TEXT.test(text);

/** The author's name, given as a text or in a record. */
export const authorName = (value: unknown) =>
  safeText(typeof value === "string" ? value : asRecord(value)?.name, MAX_NAME_LENGTH);
