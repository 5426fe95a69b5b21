import type { Model } from "../start/config-files.ts";
import type { Question } from "./ask-model.ts";
import { picturesFor } from "./limits.ts";

/**
 * Changes what a server names in its refusal, for all further requests to this model. Returns false if it names nothing
 * that can be changed.
 */
export function learnFrom(refusal: string, { model, tools }: Pick<Question, "model" | "tools">): boolean {
  if (/\bdescription\b.*(?:too long|at most)/i.test(refusal)) {
    const longest = Number(/(?:max\w* length|at most)\D*(\d+)/i.exec(refusal)?.[1] ?? USUAL_DESCRIPTION);
    const isNew = longest !== model.longestDescription;
    model.longestDescription = longest;
    return isNew;
  }
  if (NO_PICTURES.test(refusal) && model.input.includes("image")) {
    model.input = model.input.filter((kind) => kind !== "image");
    return true;
  }
  const pictures = picturesIn(refusal, picturesFor(model));
  if (pictures) {
    model.mostPictures = pictures;
    return true;
  }
  const size = contextSizeIn(refusal);
  if (size) {
    const isNew = size < model.contextWindow;
    if (isNew) model.contextWindow = size;
    return isNew;
  }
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
  if (/reasoning_content|thinking.*passed back/i.test(refusal) && model.thoughts !== "none") {
    model.thoughts = model.thoughts ? "none" : "all";
    return true;
  }
  if (/\buser\b.* after .*\btool\b|roles must alternate/i.test(refusal) && !model.answersResults) {
    model.answersResults = true;
    return true;
  }
  for (const [part, words] of Object.entries(OPTIONAL)) {
    if (!words.test(refusal) || model.leftOut.has(part)) continue;
    model.leftOut.add(part);
    return true;
  }
  return simplifyTools(refusal, model, tools);
}

/** Most servers that limit the descriptions of tools accept this many characters. */
const USUAL_DESCRIPTION = 1024;

const NO_PICTURES =
  /at most 0 image|(?:that|not|n't) support image(?:s|_url| input)\b|image (?:input|content)s? (?:is|are) not supported|image_url.{0,9} is only supported|unknown variant .?image_url/i;

/** Finds how many pictures a server takes, if it refuses a request for their number. Some don't tell it. */
export function picturesIn(refusal: string, sent: number): number | undefined {
  if (!TOO_MANY_PICTURES.test(refusal)) return undefined;
  const numbers = (refusal.match(/(?<![\w.-])\d+(?![\w-])/g) ?? []).map(Number);
  const told = numbers.filter((number) => number > 0 && number < sent).sort((a, b) => a - b)[0];
  return told ?? (Math.floor(sent / 2) || undefined);
}

const TOO_MANY_PICTURES =
  /too many images|(?:at most|up to|max\w*|more than) \d+ images?\b|number of images/i;

/** Most servers say so when a conversation is longer than the model's context. */
export const OUT_OF_ROOM = /context.(?:length|window|size|limit)/i;

/** Whether a server refuses a request for its length, so that only a shorter one helps. */
export function isTooLong(refusal: string): boolean {
  if (/string too long/i.test(refusal)) return false;
  if (OUT_OF_ROOM.test(refusal) || /too.(?:long|large)/i.test(refusal)) return true;
  // Each server has words of its own for it.
  return /\b(?:length|tokens?)\b/i.test(refusal) && BOUNDS.test(refusal);
}

const BOUNDS = /exceed|too many|longer|less than|reduce|max|limit|range|<=/i;

/** The parts of a request that a conversation works without, and the words of servers that refuse them. */
const OPTIONAL = {
  stream_options: /stream_options/,
  summary: /reasoning.summar/i,
  effort: /reasoning.effort/i,
  include: /['"(]include\b|encrypted content is not supported/i,
  cache_control: /cache_control/,
  // Then a call without a text has an empty one.
  null: /\bcontent\b.*(?:valid string|\bnull\b)/i,
};

/**
 * Finds the context size in a server's refusal, since many servers offer less than the model has. The number of tokens
 * that the person's account may send in a minute limits a request in the same way.
 */
export function contextSizeIn(refusal: string): number | undefined {
  const told = CONTEXT_SIZES.map((words) => words.exec(withoutCommas(refusal))?.[1]).find(Boolean);
  return told && Number(told) >= MIN_CONTEXT ? Number(told) : undefined;
}

/** A smaller number is something else, such as an error's: the tools alone need more. */
const MIN_CONTEXT = 4000;
const MINUTE_LIMITS = [/tokens per min\D*limit\D{0,5}(\d+)/i, /limit\D{0,5}(\d+) (?:input )?tokens per min/i];
const CONTEXT_SIZES = [
  /(?:\+ \d+|\d tokens) > (\d+)/,
  /(?:context (?:length|window|size)|tokens allowed|prompt length is|model token limit)\D{0,20}(?<![\w.-])(\d+)(?![\w-])/i,
  ...MINUTE_LIMITS,
];

/** Whether a request may be longer than what the account can send in a minute. */
export function exceedsMinute(refusal: string, tokens: number): boolean {
  const limit = MINUTE_LIMITS.map((words) => words.exec(withoutCommas(refusal))?.[1]).find(Boolean);
  // An estimate may be a quarter too low.
  return limit !== undefined && tokens > 0.75 * Number(limit);
}

const withoutCommas = (text: string) => text.replace(/(\d),(?=\d{3}\b)/g, "$1");

/** Finds the maximum length of an answer in a server's refusal, since people can't know that number. */
export function answerLimitIn(refusal: string, asked: number): number | undefined {
  if (!/max_(?:\w+_)?tokens/.test(refusal)) return undefined;
  // The names of models may contain dates.
  const numbers = (withoutCommas(refusal).match(/(?<![\w.-])\d+(?![\w-])/g) ?? []).map(Number);
  return numbers.filter((number) => number >= 1000 && number < asked).sort((a, b) => b - a)[0];
}

/** Servers name a tool whose schema they refuse by its name or by its place in the list. */
function simplifyTools(refusal: string, model: Model, tools: Question["tools"]): boolean {
  if (!/schema|function|tool/i.test(refusal)) return false;
  const place = [...refusal.matchAll(/(?:tools|declarations)[.[](\d+)/g)].at(-1)?.[1];
  const refused = tools.filter(({ name }, index) => {
    return String(index) === place || new RegExp(`(?:['"\`]|for tool )${name}(?:['"\`]| did)`).test(refusal);
  });
  const before = model.simpleTools.size;
  for (const { name } of refused) model.simpleTools.add(name);
  return model.simpleTools.size > before;
}
