import type { Measure } from "./text-lines.ts";

const context = document.createElement("canvas").getContext("2d");

/** In the type of the diagrams' texts. */
export const measureText: Measure = (text) => {
  if (!context) return text.length * 7;
  context.font = `12px ${getComputedStyle(document.body).fontFamily}`;
  return context.measureText(text).width;
};
