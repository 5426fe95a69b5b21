/*
 * Turns token counts and seconds into short texts, after cutting off fractions and raising
 * negative input to zero. Only counts from a million up read differently in the two languages.
 */
import { t } from "../language/ui-language.ts";

/** "999", "12k", "1,5 mi" ("1.5 M" in English). */
export function formatTokens(count: number): string {
  const whole = Math.max(0, Math.floor(count));
  if (whole >= 1_000_000) {
    // 1_250_000 becomes 12.5, rounds to 13 and reads "1.3"; `toFixed` keeps the zero in "1.0".
    const millions = (Math.round(whole / 100_000) / 10).toFixed(1);
    return t(`${millions.replace(".", ",")} mi`, `${millions} M`);
  }
  return whole >= 1000 ? `${Math.round(whole / 1000)}k` : String(whole);
}

export const tokenCountText = (count: number) => `${formatTokens(count)} tokens`;

/** "42 s", "3 min", "1 h 5 min": the same in both languages. */
export function durationText(seconds: number): string {
  const whole = Math.max(0, Math.trunc(seconds));
  if (whole < 60) return `${whole} s`;
  const minutes = Math.trunc(whole / 60);
  if (minutes < 60) return `${minutes} min`;
  const rest = minutes % 60;
  const hours = `${Math.trunc(minutes / 60)} h`;
  return rest === 0 ? hours : `${hours} ${rest} min`;
}
