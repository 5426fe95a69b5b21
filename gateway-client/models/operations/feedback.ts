/*
 * Describes a thumbs up or down verdict and the body that changes it. One schema serves several
 * operations, so each is exported again under the names of those operations, and an edit here
 * reaches them all.
 */
import { enumeration, type InputOf, nullable, object, optional, string } from "../../lib/schema.ts";

export const Rating = enumeration({ ThumbsUp: "thumbs_up", ThumbsDown: "thumbs_down" });
export type Rating = InputOf<typeof Rating>;
export {
  Rating as ExportCompletionFeedbackQueryParamRating,
  Rating as ExportResponseFeedbackQueryParamRating,
  Rating as ListResponseFeedbackQueryParamRating,
  Rating as QueryParamRating,
  Rating as UpdateResponseFeedbackRating,
};

/**
 * Both fields may be left out or be null, and these are separate cases: `{}` fits, and so does `{
 * rating: null }`. `Rating` must be initialised above, because this call uses it at load time.
 */
export const FeedbackChange = object({
  rating: optional(nullable(Rating)),
  description: optional(nullable(string)),
});
export interface FeedbackChange extends InputOf<typeof FeedbackChange> {}
export {
  FeedbackChange as UpdateCompletionFeedbackRequestBody,
  FeedbackChange as UpdateResponseFeedbackRequestBody,
};
