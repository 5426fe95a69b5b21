import { t } from "../language/ui-language.ts";

/** A text in both languages, Portuguese first. */
export type TextPair = readonly [pt: string, en: string];

/** The singular for exactly one, the plural for every other number. */
export function countText(count: number, one: TextPair, many: TextPair): string {
  return count === 1 ? t(...one) : t(...many);
}
