/*
 * Picks a dictionary for the interface language from those on offer and hands it, or null if none
 * fits, to the spell checker.
 */
import { getLanguage, type UiLanguage } from "../../shared/language/ui-language.ts";
import type { SpellChecker } from "../../shell/contract.ts";

const PREFERRED: Record<UiLanguage, string[]> = {
  "pt-BR": ["pt-BR", "pt-PT", "pt"],
  en: ["en-US", "en-GB", "en"],
};

const baseOf = (language: string) => language.split("-", 1)[0]?.toLowerCase();

/**
 * The preferred order beats the offered one: for English, en-GB wins over an en-AU listed before
 * it. Without a preferred name, the first dictionary of the same base language is taken.
 */
export function spellCheckerLanguage(language: UiLanguage, offered: string[]): string | null {
  return (
    PREFERRED[language].find((wanted) => offered.includes(wanted)) ??
    offered.find((dictionary) => baseOf(dictionary) === baseOf(language)) ??
    null
  );
}

export function applySpellCheckerLanguage(
  spellChecker: SpellChecker,
  language = getLanguage(),
  platform = process.platform,
): void {
  // macOS chooses the languages itself.
  if (platform !== "darwin") spellChecker.use(spellCheckerLanguage(language, spellChecker.dictionaries()));
}
