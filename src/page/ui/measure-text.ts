const context = document.createElement("canvas").getContext("2d");

/** Measures texts in the page's present font, or in that of a field. */
export function textMeasure(field?: Element): (text: string) => number {
  if (!context) return (text) => text.length * 7;
  const { font, fontFamily } = getComputedStyle(field ?? document.body);
  context.font = field ? font : `12px ${fontFamily}`;
  return (text) => context.measureText(text).width;
}
