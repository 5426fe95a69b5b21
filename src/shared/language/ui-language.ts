import { brand } from "../brand/brand-record.ts";

export const LANGUAGE_PREFERENCES = ["pt-BR", "en"] as const;
export type UiLanguage = (typeof LANGUAGE_PREFERENCES)[number];

const UI_LOCALES: Record<UiLanguage, string> = { "pt-BR": "pt-BR", en: "en-US" };

// Several bundles in one process each have a copy of this module; they share the language through this slot.
const PROCESS_LANGUAGE_STATE = Symbol.for("vorq-code.shared.i18n-state");
const PROCESS_LANGUAGE_STATE_VERSION = 1;

interface LanguageState {
  version: typeof PROCESS_LANGUAGE_STATE_VERSION;
  language: UiLanguage;
}

let settledDefault: UiLanguage | undefined;

/** The text in the present language. Call it where the text is used, never for a constant. */
export function t(pt: string, en: string): string {
  return getLanguage() === "en" ? en : pt;
}

export function uiLocale(): string {
  return UI_LOCALES[getLanguage()];
}

export function getLanguage(): UiLanguage {
  const language = readState()?.language;
  return isUiLanguage(language) ? language : settleDefault();
}

export function setLanguage(wanted: unknown): void {
  const language = isUiLanguage(wanted) ? wanted : settleDefault();
  const state = readState();
  try {
    if (state) {
      state.language = language;
      if (state.language === language) return;
    }
  } catch {
    // The record may be frozen: then replace it.
  }
  try {
    const fresh: LanguageState = { version: PROCESS_LANGUAGE_STATE_VERSION, language };
    Object.defineProperty(globalThis, PROCESS_LANGUAGE_STATE, {
      value: fresh,
      configurable: true,
      writable: true,
      enumerable: false,
    });
  } catch {
    // Other code uses the slot, so the language stays unchanged.
  }
}

export function isUiLanguage(value: unknown): value is UiLanguage {
  return (LANGUAGE_PREFERENCES as readonly unknown[]).includes(value);
}

function readState(): LanguageState | undefined {
  try {
    const state = (globalThis as Record<symbol, unknown>)[PROCESS_LANGUAGE_STATE];
    if (typeof state !== "object" || state === null || Array.isArray(state)) return undefined;
    return (state as LanguageState).version === PROCESS_LANGUAGE_STATE_VERSION
      ? (state as LanguageState)
      : undefined;
  } catch {
    return undefined;
  }
}

function settleDefault(): UiLanguage {
  if (settledDefault) return settledDefault;
  try {
    const language = brand().i18n.default;
    settledDefault = isUiLanguage(language) ? language : "pt-BR";
    return settledDefault;
  } catch {
    return "pt-BR";
  }
}
