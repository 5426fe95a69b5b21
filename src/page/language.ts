import { signal } from "@preact/signals";
import { ActivityCopy } from "../shared/activity-texts/activity-copy.ts";
import { countText, type TextPair } from "../shared/activity-texts/count-text.ts";
import { ShellCopy } from "../shared/activity-texts/shell-copy.ts";
import { getLanguage, setLanguage, t, type UiLanguage, uiLocale } from "../shared/language/ui-language.ts";

// The language is stored in the shared module. Components that read this signal are rendered again when it changes.
const language = signal<UiLanguage>(getLanguage());

export function showLanguage(wanted: UiLanguage): void {
  setLanguage(wanted);
  language.value = wanted;
  document.documentElement.lang = wanted;
}

export function text(pt: string, en: string): string {
  language.value;
  return t(pt, en);
}

/** A text with a number: the singular is only for 1. */
export function count(number: number, one: TextPair, many: TextPair): string {
  language.value;
  return countText(number, one, many);
}

/** The language tag for `Intl`. */
export function locale(): string {
  language.value;
  return uiLocale();
}

export const numberText = (value: number) => value.toLocaleString(locale());

/** The texts that menus, tray and page share. */
export const shellCopy = redrawn(ShellCopy);
export const activityCopy = redrawn(ActivityCopy);

export function redrawn<T extends Record<string, unknown>>(table: T): T {
  const entries = Object.entries(table).map(([key, entry]) => [
    key,
    typeof entry === "function"
      ? (...values: unknown[]) => {
          language.value;
          return entry(...values);
        }
      : entry,
  ]);
  return Object.fromEntries(entries) as T;
}
