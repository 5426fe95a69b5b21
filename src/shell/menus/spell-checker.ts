import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { SpellChecker } from "../contract.ts";

/** The languages for which the engine has dictionaries. It downloads one when it is first used. */
const DICTIONARIES =
  "af bg ca cs cy da de el en-AU en-CA en-GB en-US es es-AR es-ES es-MX es-US et fa fo fr he hi hr hu hy id it ko lt lv nb nl pl pt-BR pt-PT ro ru sh sk sl sq sr sv ta tg tr uk vi".split(
    " ",
  );

/**
 * Stores the chosen language in a file beside the profiles, since the engine reads its setting only when it starts.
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
