import { color as colorFrom } from "chart.js/helpers";

/** The least difference between a colour's brightness and the page's, of 255. */
const MIN_CONTRAST = 60;

interface Colors {
  text: string;
  page: string;
}

/** The author's colour, nearer to the text's if it could hardly be told from the page. */
export function visibleColor(color: string, { page, text }: Colors): string {
  if (contrast(color, page) >= MIN_CONTRAST) return color;
  return colorFrom(color).mix(colorFrom(text), 0.7).hexString() ?? color;
}

/** The colour for a text on this background. */
export function textColorOn(back: string, { page, text }: Colors): string {
  return contrast(text, back) > contrast(page, back) ? text : page;
}

function contrast(one: string, other: string): number {
  const brightness = (color: string) => {
    const { r, g, b } = colorFrom(color).rgb;
    return 0.3 * r + 0.59 * g + 0.11 * b;
  };
  return Math.abs(brightness(one) - brightness(other));
}
