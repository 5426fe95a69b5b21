/** A stretch of code in one colour; "" is the usual one. */
export interface Run {
  text: string;
  tone: "" | "key" | "name" | "string" | "number" | "note";
}

export const plainLines = (code: string): Run[][] =>
  code.split("\n").map((text) => (text === "" ? [] : [{ text, tone: "" }]));

/** In characters. One long line takes as long as thousands of short ones; past this nobody reads for the colours. */
export const MOST_COLOURED = 40_000;
