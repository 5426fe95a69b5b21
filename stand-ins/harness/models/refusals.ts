import type { Model } from "../start/config-files.ts";
import type { Question } from "./ask-model.ts";

/**
 * Changes what a server names in its refusal, for all further requests to this model. Returns false if it names nothing
 * that can be changed.
 */
export function learnFrom(refusal: string, { model, tools }: Pick<Question, "model" | "tools">): boolean {
  const limit = answerLimitIn(refusal, model.maxTokens);
  if (limit) {
    model.maxTokens = limit;
    return true;
  }
  if (/max_(?:completion_)?tokens/.test(refusal) && /support|recogni|unknown|permitted/i.test(refusal)) {
    if (model.otherLimitName) return false;
    model.otherLimitName = true;
    return true;
  }
  // Some servers require a thought with every call, others refuse thoughts.
  if (refusal.includes("reasoning_content") && model.thoughts !== "none") {
    model.thoughts = model.thoughts ? "none" : "all";
    return true;
  }
  if (/\buser\b.* after .*\btool\b/i.test(refusal) && !model.answersResults) {
    model.answersResults = true;
    return true;
  }
  return simplifyTools(refusal, model, tools);
}

/** Finds the maximum length of an answer in a server's refusal, since people can't know that number. */
export function answerLimitIn(refusal: string, asked: number): number | undefined {
  if (!/max_(?:\w+_)?tokens/.test(refusal)) return undefined;
  const numbers = (refusal.match(/\d+/g) ?? []).map(Number);
  return numbers.filter((number) => number >= 1000 && number < asked).sort((a, b) => b - a)[0];
}

/** Servers name a tool whose schema they refuse by its name or by its place in the list. */
function simplifyTools(refusal: string, model: Model, tools: Question["tools"]): boolean {
  if (!/schema|function|tool/i.test(refusal)) return false;
  const place = [...refusal.matchAll(/(?:tools|declarations)[.[](\d+)/g)].at(-1)?.[1];
  const refused = tools.filter(({ name }, index) => {
    return String(index) === place || new RegExp(`['"\`]${name}['"\`]`).test(refusal);
  });
  const before = model.simpleTools.size;
  for (const { name } of refused) model.simpleTools.add(name);
  return model.simpleTools.size > before;
}
