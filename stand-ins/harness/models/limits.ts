// How much fits into one request to a model.
import type { ResultPart } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";

const MIN_ANSWER = 1024;

/** The number of tokens above which a conversation is shortened before the next request. */
export function fullAt({ contextWindow, maxTokens }: Model): number {
  const longest = Math.max(contextWindow / 2, contextWindow - maxTokens) - SPARE * contextWindow;
  return Math.min(0.85 * contextWindow, longest);
}

/** The part of the context for what comes after a conversation that is just not full: the wish for a summary. */
const SPARE = 1 / 32;

/** The size of the messages in tokens below which shortening them doesn't help. */
export function shortAt({ contextWindow }: Model): number {
  return contextWindow / 4;
}

/**
 * The longest answer that fits after any conversation that isn't shortened yet, since many servers refuse a request for
 * more. `fixed` is the estimated size of the instructions and tools, which shortening doesn't change.
 */
export function answerLimit(model: Model, fixed: number): number {
  const full = fullAt(model) + SPARE * model.contextWindow;
  const longest = Math.max(full, 1.2 * (fixed + shortAt(model)));
  return Math.min(model.maxTokens, Math.max(MIN_ANSWER, Math.floor(model.contextWindow - longest)));
}

/** Servers limit the number of pictures in a request. Those with a lower limit say so when they refuse one. */
export const picturesFor = ({ mostPictures = 20 }: Model) => mostPictures;
/** A request may have about 32 MB, so a large picture counts as several. */
const PICTURE_CHARACTERS = 1_300_000;

export function pictureWeight(part: ResultPart): number {
  return part.type === "image" ? Math.max(1, Math.ceil(part.data.length / PICTURE_CHARACTERS)) : 0;
}
