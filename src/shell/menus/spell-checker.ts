import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { SpellChecker } from "../contract.ts";

/** What the engine has dictionaries for; it fetches one when it is first used. */
const DICTIONARIES =
  "af bg ca cs cy da de el en-AU en-CA en-GB en-US es es-AR es-ES es-MX es-US et fa fo fr he hi hr hu hy id it ko lt lv nb nl pl pt-BR pt-PT ro ru sh sk sl sq sr sv ta tg tr uk vi".split(
    " ",
  );

/**
 * The engine reads its dictionaries from the profile at its start only, so the choice is kept in a file beside
 * the profiles until then.
 */
export function spellCheckerIn(
  file: string,
): SpellChecker & { readonly language: string | null | undefined } {
  let language = read(file);
  return {
    get language() {
      return language;
    },
    dictionaries: () => DICTIONARIES,
    use(next) {
      if (next === language) return;
      language = next;
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, JSON.stringify(next));
    },
  };
}

function read(file: string): string | null | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(file, "utf8"));
    return value === null || DICTIONARIES.includes(String(value)) ? (value as string | null) : undefined;
  } catch {
    return undefined;
  }
}
