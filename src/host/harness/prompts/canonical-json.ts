import { type JsonRecord, parseJson, recordOfExactly } from "../../../shared/text/json-values.ts";

/**
 * The only text form of an envelope. Invisible characters and those that change a text's direction are escaped, so
 * that nothing is hidden in what the agent reads.
 */
export function canonicalJson(value: JsonRecord): string {
  return JSON.stringify(value).replace(
    /[\u007f-\u009f\u061c\u200e\u200f\u2028-\u202e\u2066-\u2069]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

/** The record behind `prefix` when it has exactly these keys (sorted), or undefined. */
export function envelopeRecord(
  text: string,
  prefix: string,
  keys: readonly string[],
): JsonRecord | undefined {
  return text.startsWith(prefix) ? recordOfExactly(parseJson(text.slice(prefix.length)), keys) : undefined;
}
