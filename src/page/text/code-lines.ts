/** A stretch of code in one colour; "" is the usual one. */
export interface Run {
  text: string;
  tone: "" | "key" | "name" | "string" | "number" | "note";
}

export const plainLines = (code: string): Run[][] =>
  code.split("\n").map((text) => (text === "" ? [] : [{ text, tone: "" }]));
