/** A part of a line in one colour; "" is the default colour. */
export interface Run {
  text: string;
  tone: "" | "key" | "name" | "string" | "number" | "note";
}

export const plainLines = (code: string): Run[][] =>
  code.split("\n").map((text) => (text === "" ? [] : [{ text, tone: "" }]));

/** In characters, since one long line takes as long as thousands of short ones. Longer code stays without colours. */
export const MOST_COLOURED = 40_000;
