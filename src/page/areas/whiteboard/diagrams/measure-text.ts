import type { Measure } from "./text-lines.ts";

const context = document.createElement("canvas").getContext("2d");

/** Measures texts in the diagrams' present font. */
export function textMeasure(): Measure {
  if (!context) return (text) => text.length * 7;
  context.font = `12px ${getComputedStyle(document.body).fontFamily}`;
  return (text) => context.measureText(text).width;
}
