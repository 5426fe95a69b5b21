import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** Whether somebody liked an answer. */
export const Rating = enumeration({ ThumbsUp: "thumbs_up", ThumbsDown: "thumbs_down" });
export type Rating = ValueOf<typeof Rating>;

/** Rates a completion or a response. */
export const CreateFeedbackRequest = object({
  id: string,
  rating: optional(Rating),
  description: optional(string),
});
export interface CreateFeedbackRequest extends InputOf<typeof CreateFeedbackRequest> {}

/** The rating of a completion or a response. */
export const CreateFeedbackResponse = object({
  id: string,
  rating: optional(Rating),
  description: optional(string),
  created_at: optional(dateTime),
  updated_at: optional(dateTime),
});
export interface CreateFeedbackResponse extends ValueOf<typeof CreateFeedbackResponse> {}

/** One rating in a list. */
export const ListFeedbackResponseData = object({
  id: string,
  rating: optional(Rating),
  description: optional(string),
  model: string,
  created_at: dateTime,
  updated_at: dateTime,
});
export interface ListFeedbackResponseData extends ValueOf<typeof ListFeedbackResponseData> {}

/** One page of ratings. */
export const ListFeedbackResponse = object({
  object: literal("list"),
  data: list(ListFeedbackResponseData),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface ListFeedbackResponse extends ValueOf<typeof ListFeedbackResponse> {}

/** The state of the export job; here "UNKNOWN" is a state like the others. */
export const GetExportStatusResponseStatus = enumeration({
  Unknown: "UNKNOWN",
  NotFound: "NOT_FOUND",
  Running: "RUNNING",
  Completed: "COMPLETED",
  Failed: "FAILED",
  Cancelled: "CANCELLED",
  Terminated: "TERMINATED",
  ContinuedAsNew: "CONTINUED_AS_NEW",
  TimedOut: "TIMED_OUT",
});
export type GetExportStatusResponseStatus = ValueOf<typeof GetExportStatusResponseStatus>;

/** What the export is doing. */
export const GetExportStatusResponseStage = enumeration({
  Starting: "starting",
  Fetching: "fetching",
  Converting: "converting",
  Uploading: "uploading",
  Completed: "completed",
  Failed: "failed",
});
export type GetExportStatusResponseStage = ValueOf<typeof GetExportStatusResponseStage>;

/** How far the export has come. */
export const GetExportStatusResponseProgress = object({
  stage: GetExportStatusResponseStage,
  record_count: optional(integer),
  completion_count: optional(integer),
  response_count: optional(integer),
  parquet_bytes: optional(integer),
  message: string,
});
export interface GetExportStatusResponseProgress extends ValueOf<typeof GetExportStatusResponseProgress> {}

/** Where a finished export went, and how much it holds. */
export const Result = object({
  output_path: string,
  completions_file: string,
  responses_file: string,
  record_count: integer,
  completion_feedback_count: integer,
  response_feedback_count: integer,
  exported_at: dateTime,
  duration_ms: integer,
});
export interface Result extends ValueOf<typeof Result> {}

/** The state of the export job that is running, or else of the one that ran last. */
export const GetExportStatusResponse = object({
  status: GetExportStatusResponseStatus,
  start_time: optional(dateTime),
  close_time: optional(dateTime),
  progress: optional(GetExportStatusResponseProgress),
  result: optional(Result),
  error: optional(string),
});
export interface GetExportStatusResponse extends ValueOf<typeof GetExportStatusResponse> {}

/** Says whether an export was started, or one was already under way. */
export const StartExportFeedbackResponse = object({
  started: boolean,
  status: GetExportStatusResponseStatus,
  progress: optional(GetExportStatusResponseProgress),
});
export interface StartExportFeedbackResponse extends ValueOf<typeof StartExportFeedbackResponse> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  CreateFeedbackResponse as GetFeedbackResponse,
  CreateFeedbackResponse as UpdateFeedbackResponse,
  GetExportStatusResponseProgress as Progress,
  GetExportStatusResponseStage as Stage,
  GetExportStatusResponseStatus as StartExportFeedbackResponseStatus,
  Rating as CreateFeedbackResponseRating,
  Rating as GetFeedbackResponseRating,
  Rating as ListFeedbackResponseRating,
  Rating as UpdateFeedbackResponseRating,
};
