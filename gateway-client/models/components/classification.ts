import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  number,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** The gateway decides how a file is cut into chunks. */
export const AutoChunkingStrategy = object({
  type: literal("auto"),
});
export interface AutoChunkingStrategy extends ValueOf<typeof AutoChunkingStrategy> {}

/** The size of chunks and how far they overlap. */
export const Static = object({
  chunk_overlap_tokens: integer,
  max_chunk_size_tokens: integer,
});
export interface Static extends ValueOf<typeof Static> {}

/** All chunks have the same size. */
export const StaticChunkingStrategy = object({
  type: literal("static"),
  static: Static,
});
export interface StaticChunkingStrategy extends ValueOf<typeof StaticChunkingStrategy> {}

/** A file was cut in a way that can't be told here; only answers say so. */
export const OtherChunkingStrategy = object({
  type: literal("other"),
});
export interface OtherChunkingStrategy extends ValueOf<typeof OtherChunkingStrategy> {}

/** How a file was cut into chunks. */
export const ChunkingStrategy = tagged(
  "type",
  AutoChunkingStrategy,
  StaticChunkingStrategy,
  OtherChunkingStrategy,
);
export type ChunkingStrategy = ValueOf<typeof ChunkingStrategy>;

/** The words that a request may not hold, and what the user is told then. */
export const BanWordsConfig = object({
  words: optional(list(string)),
  rejection_message: withDefault(
    string,
    "I'm sorry, but I can't process this request as it contains content that isn't allowed. Please rephrase your message.",
  ),
});
export interface BanWordsConfig extends ValueOf<typeof BanWordsConfig> {}

/** Refuses requests that hold certain words. */
export const BanWordsGuardrail = object({
  mode: literal("ban_words"),
  enabled: withDefault(boolean, true),
  check_output: optional(boolean),
  config: optional(BanWordsConfig),
});
export interface BanWordsGuardrail extends ValueOf<typeof BanWordsGuardrail> {}

/** Whether requests are refused or pass while the classifier of a guardrail fails. */
export const OnError = enumeration({ FailClosed: "fail_closed", FailOpen: "fail_open" });
export type OnError = ValueOf<typeof OnError>;

/** How a model judges requests, and what the user is told when it refuses one. */
export const ClassifierConfig = object({
  model: string,
  prompt: string,
  on_error: withDefault(OnError, "fail_closed"),
  rejection_message: withDefault(
    string,
    "This request is not allowed by your organization's content policy.",
  ),
});
export interface ClassifierConfig extends ValueOf<typeof ClassifierConfig> {}

/** Refuses requests that a model judges unfit. */
export const ClassifierGuardrail = object({
  mode: literal("classifier"),
  enabled: withDefault(boolean, true),
  check_output: optional(boolean),
  config: ClassifierConfig,
});
export interface ClassifierGuardrail extends ValueOf<typeof ClassifierGuardrail> {}

/** Asks a model which of some labels fits a text. */
export const ClassificationRequest = object({
  model: string,
  text: string,
  labels: list(string),
  prompt: optional(string),
});
export interface ClassificationRequest extends InputOf<typeof ClassificationRequest> {}

/** The label that fits, and why. */
export const ClassificationResponseData = object({
  label: string,
  confidence: optional(number),
  reasoning: optional(string),
});
export interface ClassificationResponseData extends ValueOf<typeof ClassificationResponseData> {}

/** Which model chose among which labels, and when. */
export const Metadata = object({
  model: string,
  labels: list(string),
  classified_at: dateTime,
});
export interface Metadata extends ValueOf<typeof Metadata> {}

/** The answer to a classification. */
export const ClassificationResponse = object({
  success: boolean,
  data: ClassificationResponseData,
  metadata: Metadata,
});
export interface ClassificationResponse extends ValueOf<typeof ClassificationResponse> {}
