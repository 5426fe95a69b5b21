import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** Whether a trial came to an end or broke off. */
export const AppendAgentTrialsRequestStatus = enumeration({ Completed: "completed", Failed: "failed" });
export type AppendAgentTrialsRequestStatus = InputOf<typeof AppendAgentTrialsRequestStatus>;

/** The result of one trial: a task tried once, with what it gave, scored and cost. */
export const AppendAgentTrialsRequestTrials = object({
  task_id: string,
  sample_index: integer,
  status: withDefault(AppendAgentTrialsRequestStatus, "completed"),
  prompt: withDefault(string, ""),
  target: optional(nullable(string)),
  output_text: optional(nullable(string)),
  scores: optional(map(number)),
  error: optional(nullable(map(json))),
  cost_usd: optional(nullable(number)),
  input_tokens: optional(nullable(integer)),
  output_tokens: optional(nullable(integer)),
  cached_tokens: optional(nullable(integer)),
  phase_timings: optional(nullable(map(json))),
});
export interface AppendAgentTrialsRequestTrials extends InputOf<typeof AppendAgentTrialsRequestTrials> {}

/** Adds the results of trials that an agent made elsewhere to an evaluation run, and may close the run. */
export const AppendAgentTrialsRequest = object({
  trials: optional(list(AppendAgentTrialsRequestTrials)),
  finalize: withDefault(boolean, false),
});
export interface AppendAgentTrialsRequest extends InputOf<typeof AppendAgentTrialsRequest> {}

/** How well a fine-tuned model did at one checkpoint, on its training data and on data held back. */
export const CheckpointMetrics = object({
  step: optional(nullable(number)),
  train_loss: optional(nullable(number)),
  train_mean_token_accuracy: optional(nullable(number)),
  valid_loss: optional(nullable(number)),
  valid_mean_token_accuracy: optional(nullable(number)),
  full_valid_loss: optional(nullable(number)),
  full_valid_mean_token_accuracy: optional(nullable(number)),
});
export interface CheckpointMetrics extends ValueOf<typeof CheckpointMetrics> {}

/** The length of the pieces of time in a usage report. */
export const BucketWidth = enumeration({ Onem: "1m", Oneh: "1h", Oned: "1d" });
export type BucketWidth = InputOf<typeof BucketWidth>;

/** By what a usage report on classifications is split. */
export const ClassifyGroupBy = enumeration({ UserId: "user_id", ApiKeyId: "api_key_id", Model: "model" });
export type ClassifyGroupBy = InputOf<typeof ClassifyGroupBy>;

/** By what a usage report on completions is split. */
export const CompletionsGroupBy = enumeration({
  UserId: "user_id",
  ApiKeyId: "api_key_id",
  OrgId: "org_id",
  Model: "model",
});
export type CompletionsGroupBy = InputOf<typeof CompletionsGroupBy>;
