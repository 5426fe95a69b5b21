/*
 * Resolves the tool once, when the step is built; the arguments and the told sentence both close
 * over what was found.
 */
import { asArray, asString } from "../../../src/shared/text/json-values.ts";
import type { Dialogue } from "./dialogue.ts";
import type { Language } from "./language.ts";
import type { Step } from "./step.ts";

/** Calls the tool whose name ends with `tool`. The person's text becomes its first required argument. */
export function connectorStep(
  { tool: wanted, text, language }: { tool: string; text: string; language: Language },
  tools: Dialogue["tools"],
): Step {
  // The underscore keeps to whole words: "search" finds "docs_search" but not "research". When
  // nothing matches, the step still carries the plain wanted name.
  const found = tools.find(({ name }) => name === wanted || name.endsWith(`_${wanted}`));
  const needed = asString(asArray(found?.parameters.required)?.[0]);
  return {
    tool: found?.name ?? wanted,
    args: () => (needed === null || text === "" ? {} : { [needed]: text }),
    tell({ output }) {
      const told = output.trim().split("\n").at(-1) ?? "";
      return language === "pt" ? `${wanted} respondeu: ${told}` : `${wanted} answered: ${told}`;
    },
  };
}
