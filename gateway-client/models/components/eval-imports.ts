/*
 * Describes two ways to bring results produced elsewhere in as runs: one agent job with its
 * trials, or a batch of earlier results read from a dataset repository. Each schema constant
 * shares its name with a type derived from it, so a changed field changes both. Types that callers
 * fill in use InputOf, while those of the answer use ValueOf.
 */
import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** The outcome of one imported trial. */
export const ImportAgentRunRequestStatus = enumeration({ Completed: "completed", Failed: "failed" });
/**
 * The type holds the values, "completed" or "failed", not the keys. No waiting or running state
 * exists here, unlike in EvalSampleStatus.
 */
export type ImportAgentRunRequestStatus = ValueOf<typeof ImportAgentRunRequestStatus>;

/** One trial of an imported run. */
export const ImportAgentRunRequestTrials = object({
  task_id: string,
  sample_index: optional(integer),
  status: withDefault(ImportAgentRunRequestStatus, "completed"),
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
/**
 * Nothing ties `status` to `error`: a trial with an `error` but no `status` still defaults to
 * "completed", so a failure has to be stated. `scores` takes numbers only and, unlike `target`,
 * may be left out but not null.
 */
export interface ImportAgentRunRequestTrials extends InputOf<typeof ImportAgentRunRequestTrials> {}

/** Records a finished job of a coding agent as a run of a suite. */
export const ImportAgentRunRequest = object({
  suite_id: string,
  suite_version: optional(integer),
  agent_name: string,
  agent_version: optional(nullable(string)),
  agent_effort: optional(nullable(string)),
  model: string,
  cost_usd: optional(nullable(number)),
  created_at: optional(integer),
  metadata: optional(map(string)),
  idempotency_key: optional(string),
  trials: optional(list(ImportAgentRunRequestTrials)),
  expected_trials: optional(integer),
  finalize: withDefault(boolean, true),
});
/**
 * `finalize` defaults to true, so leaving the run open takes an explicit false. The schema doesn't
 * compare `expected_trials` with the length of `trials`.
 */
export interface ImportAgentRunRequest extends InputOf<typeof ImportAgentRunRequest> {}

/** The Hugging Face dataset repository to read. */
export const ImportHistoricalEvalResultsRequestSource = object({
  type: withDefault(literal("huggingface"), "huggingface"),
  repo: withDefault(string, "quarnel/lm-eval-harness-result"),
  revision: withDefault(string, "main"),
  path_prefix: optional(string),
  files: optional(list(string)),
});
/**
 * Each default applies by itself: giving only `repo` still selects the revision "main".
 */
export interface ImportHistoricalEvalResultsRequestSource
  extends InputOf<typeof ImportHistoricalEvalResultsRequestSource> {}

/** Imports earlier results from a dataset repository as finished runs. */
export const ImportHistoricalEvalResultsRequest = object({
  source: optional(ImportHistoricalEvalResultsRequestSource),
  suite_id: optional(string),
  suite_name: withDefault(string, "Historical lm-eval harness results"),
  suite_description: optional(string),
  create_missing_tasks: withDefault(boolean, true),
  dry_run: withDefault(boolean, false),
  limit_files: optional(integer),
  metadata: optional(map(string)),
});
/**
 * `source` has no default of its own; the defaults inside it belong to a source object that is
 * present, even an empty one. `dry_run` defaults to false, so a rehearsal must be requested.
 */
export interface ImportHistoricalEvalResultsRequest
  extends InputOf<typeof ImportHistoricalEvalResultsRequest> {}

/** The Hugging Face dataset repository that a historical import read. */
export const EvalHistoricalImportObjectSource = object({
  type: literal("huggingface"),
  repo: string,
  revision: string,
});
/**
 * Unlike in the request's source, `repo` and `revision` have no defaults here, so the answer must
 * name both.
 */
export interface EvalHistoricalImportObjectSource extends ValueOf<typeof EvalHistoricalImportObjectSource> {}

/** Where imported results went, and how many there were. */
export const EvalHistoricalImportObject = object({
  object: literal("eval.import"),
  source: EvalHistoricalImportObjectSource,
  suite_id: string,
  suite_version: integer,
  created_suite: boolean,
  created_suite_version: boolean,
  dry_run: boolean,
  discovered_files: integer,
  imported_runs: integer,
  skipped_runs: integer,
  imported_samples: integer,
});
/**
 * The counts have different units (files, runs, samples) and needn't add up. Read them together
 * with `dry_run`.
 */
export interface EvalHistoricalImportObject extends ValueOf<typeof EvalHistoricalImportObject> {}
