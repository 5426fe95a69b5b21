import { cutText } from "../../../shared/text/cut-text.ts";
import { searchKey } from "../../../shared/text/search-key.ts";

const MAX_EXCERPT_CODE_UNITS = 8192;

/** The beginning of a text, without control characters and marks that change its direction. */
export function cleanText(value: string): { text: string; truncated: boolean } {
  const truncated = value.length > MAX_EXCERPT_CODE_UNITS;
  const text = cutText(value, MAX_EXCERPT_CODE_UNITS)
    .replace(/\r\n?/g, "\n")
    .replace(
      /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g,
      "",
    )
    .replace(/[\u2028\u2029]/g, "\n")
    .replace(/\p{Surrogate}/gu, "\ufffd")
    .trim();
  return { text, truncated };
}

/** Answers a function that counts how many of the query's words are in a text. */
export function relevanceTo(query: string): (text: string) => number {
  const terms = [...new Set(searchKey(query).match(/[\p{L}\p{N}_]+/gu) ?? [])];
  return (text) => {
    const key = searchKey(text);
    return terms.filter((term) => key.includes(term)).length;
  };
}

/** The size of a value as JSON, in bytes. */
export const byteLength = (value: unknown) => Buffer.byteLength(JSON.stringify(value));

/** The longest prefix, in whole characters, for which `fits` is true. All shorter ones must fit too. */
export function longestPrefix(text: string, fits: (prefix: string) => boolean): string {
  const characters = [...text];
  let [fitting, tooMany] = [0, characters.length + 1];
  while (tooMany - fitting > 1) {
    const count = Math.floor((fitting + tooMany) / 2);
    if (fits(characters.slice(0, count).join(""))) fitting = count;
    else tooMany = count;
  }
  return characters.slice(0, fitting).join("");
}
