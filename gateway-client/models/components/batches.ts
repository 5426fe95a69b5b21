import {
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** The endpoints whose requests can run as a batch. */
export const BatchEndpoint = enumeration({
  RootV1ChatCompletions: "/v1/chat/completions",
  RootV1Responses: "/v1/responses",
  RootV1Embeddings: "/v1/embeddings",
  RootV1ImagesGenerations: "/v1/images/generations",
});
export type BatchEndpoint = InputOf<typeof BatchEndpoint>;

/** How far a batch is. */
export const BatchObjectStatus = enumeration({
  Validating: "validating",
  Failed: "failed",
  InProgress: "in_progress",
  Finalizing: "finalizing",
  Completed: "completed",
  Expired: "expired",
  Cancelling: "cancelling",
  Cancelled: "cancelled",
});
export type BatchObjectStatus = ValueOf<typeof BatchObjectStatus>;

/** One thing that went wrong in a batch, with the line of the input file where it is known. */
export const BatchErrorData = object({
  code: string,
  message: string,
  param: optional(nullable(string)),
  line: optional(nullable(integer)),
});
export interface BatchErrorData extends ValueOf<typeof BatchErrorData> {}

/** All that went wrong in a batch. */
export const BatchErrors = object({
  object: literal("list"),
  data: list(BatchErrorData),
});
export interface BatchErrors extends ValueOf<typeof BatchErrors> {}

/** How many requests of a batch are done. */
export const RequestCounts = object({
  total: integer,
  completed: integer,
  failed: integer,
});
export interface RequestCounts extends ValueOf<typeof RequestCounts> {}

/** A batch of requests from an uploaded file. Its times are plain numbers, not dates. */
export const BatchObject = object({
  id: string,
  object: literal("batch"),
  endpoint: string,
  errors: optional(nullable(BatchErrors)),
  input_file_id: string,
  completion_window: string,
  status: BatchObjectStatus,
  output_file_id: optional(nullable(string)),
  error_file_id: optional(nullable(string)),
  created_at: integer,
  in_progress_at: optional(nullable(integer)),
  expires_at: optional(nullable(integer)),
  finalizing_at: optional(nullable(integer)),
  completed_at: optional(nullable(integer)),
  failed_at: optional(nullable(integer)),
  expired_at: optional(nullable(integer)),
  cancelling_at: optional(nullable(integer)),
  cancelled_at: optional(nullable(integer)),
  request_counts: RequestCounts,
  metadata: optional(nullable(map(string))),
});
export interface BatchObject extends ValueOf<typeof BatchObject> {}

/** The ids whose feedback is wanted. */
export const BatchGetFeedbackRequest = object({
  ids: list(string),
});
export interface BatchGetFeedbackRequest extends InputOf<typeof BatchGetFeedbackRequest> {}

/** Whether an answer was liked. */
export const ResultsRating = enumeration({ ThumbsUp: "thumbs_up", ThumbsDown: "thumbs_down" });
export type ResultsRating = ValueOf<typeof ResultsRating>;

/** No feedback is stored under this id. */
export const Results1 = object({
  id: string,
  error: literal("not_found"),
});
export interface Results1 extends ValueOf<typeof Results1> {}

/** The feedback stored under one id. */
export const Results2 = object({
  id: string,
  rating: optional(ResultsRating),
  description: optional(string),
  created_at: optional(dateTime),
  updated_at: optional(dateTime),
});
export interface Results2 extends ValueOf<typeof Results2> {}

/** What was found under one id. Feedback has no required key but `id`, so it is tried last. */
export const Results = union(Results1, Results2);
export type Results = ValueOf<typeof Results>;

/** What was found under each of the ids. */
export const BatchGetFeedbackResponse = object({
  results: list(Results),
});
export interface BatchGetFeedbackResponse extends ValueOf<typeof BatchGetFeedbackResponse> {}
