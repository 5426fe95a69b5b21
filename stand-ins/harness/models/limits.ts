// How much fits into one request to a model.
import type { ResultPart } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";

/** The number of tokens above which a conversation is shortened before the next request. */
export function fullAt({ contextWindow, maxTokens }: Model): number {
  return Math.min(0.85 * contextWindow, Math.max(contextWindow / 2, contextWindow - maxTokens));
}

/** Servers limit the number of pictures in a request. */
export const MAX_PICTURES = 20;
/** A request may have about 32 MB, so a large picture counts as several. */
const PICTURE_CHARACTERS = 1_300_000;

export function pictureWeight(part: ResultPart): number {
  return part.type === "image" ? Math.max(1, Math.ceil(part.data.length / PICTURE_CHARACTERS)) : 0;
}
