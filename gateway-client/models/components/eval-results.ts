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

/** One eval suite. */
export const EvalSuiteObject = object({
  id: string,
  object: literal("eval.suite"),
  name: string,
  description: nullable(string),
  org_id: string,
  team_id: string,
  active_version: integer,
  latest_version: integer,
  metadata: map(string),
  created_at: integer,
  updated_at: integer,
});
export interface EvalSuiteObject extends ValueOf<typeof EvalSuiteObject> {}

/** A page of suites. */
export const EvalSuiteList = object({
  object: literal("list"),
  data: list(EvalSuiteObject),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface EvalSuiteList extends ValueOf<typeof EvalSuiteList> {}

/** Confirms that a suite and its runs were deleted. */
export const EvalSuiteDeletedObject = object({
  id: string,
  object: literal("eval.suite.deleted"),
  deleted: boolean,
  deleted_runs: integer,
});
export interface EvalSuiteDeletedObject extends ValueOf<typeof EvalSuiteDeletedObject> {}

/** The 95% confidence interval of a leaderboard row's accuracy. */
export const AccuracyCi = object({
  low: number,
  high: number,
  margin: number,
});
export interface AccuracyCi extends ValueOf<typeof AccuracyCi> {}

/** The results of one agent, model and effort over all runs of a suite. */
export const EvalLeaderboardRow = object({
  agent_name: string,
  agent_version: nullable(string),
  agent_effort: nullable(string),
  model: string,
  accuracy: nullable(number),
  accuracy_ci: nullable(AccuracyCi),
  trials: integer,
  scored_trials: integer,
  failed_trials: integer,
  cost_usd: nullable(number),
  run_count: integer,
  run_ids: list(string),
  last_run_at: integer,
});
export interface EvalLeaderboardRow extends ValueOf<typeof EvalLeaderboardRow> {}

/** How coding agents compare on a suite, the most accurate first. */
export const EvalSuiteLeaderboard = object({
  object: literal("eval.leaderboard"),
  suite_id: string,
  suite_version: nullable(integer),
  metric: string,
  data: list(EvalLeaderboardRow),
});
export interface EvalSuiteLeaderboard extends ValueOf<typeof EvalSuiteLeaderboard> {}

/** The rank of a run among those of the same model and task. */
export const EvalLeaderboardRunGroup = object({
  model: string,
  task_id: nullable(string),
  rank: integer,
  run_id: string,
});
export interface EvalLeaderboardRunGroup extends ValueOf<typeof EvalLeaderboardRunGroup> {}

/** How far a run has come. */
export const EvalRunStatus = enumeration({
  Queued: "queued",
  InProgress: "in_progress",
  Finalizing: "finalizing",
  Completed: "completed",
  Failed: "failed",
  Cancelling: "cancelling",
  Cancelled: "cancelled",
});
export type EvalRunStatus = ValueOf<typeof EvalRunStatus>;

/** The trial counts of a run overview. */
export const Trials = object({
  total: integer,
  completed: integer,
  failed: integer,
  errored: integer,
  retried: integer,
});
export interface Trials extends ValueOf<typeof Trials> {}

/** The token totals of a run overview. */
export const Tokens = object({
  input: nullable(integer),
  output: nullable(integer),
  cached: nullable(integer),
});
export interface Tokens extends ValueOf<typeof Tokens> {}

/** The figures of a run: its trials, reward, cost and tokens. */
export const EvalRunOverview = object({
  object: literal("eval.run.overview"),
  run_id: string,
  suite_id: string,
  status: EvalRunStatus,
  agent_name: nullable(string),
  agent_version: nullable(string),
  agent_effort: nullable(string),
  models: list(string),
  metric: string,
  avg_reward: nullable(number),
  trials: Trials,
  cost_usd: nullable(number),
  tokens: Tokens,
});
export interface EvalRunOverview extends ValueOf<typeof EvalRunOverview> {}

/** The file ids of the result and sample artifacts that a completed run produced. */
export const EvalArtifactsObject = object({
  object: literal("eval.artifacts"),
  run_id: string,
  result_file_id: nullable(string),
  samples_file_id: nullable(string),
  artifact_file_ids: list(string),
});
export interface EvalArtifactsObject extends ValueOf<typeof EvalArtifactsObject> {}

/** Confirms that a run was deleted. */
export const EvalRunDeletedObject = object({
  id: string,
  object: literal("eval.run.deleted"),
  deleted: boolean,
});
export interface EvalRunDeletedObject extends ValueOf<typeof EvalRunDeletedObject> {}

/** How far one sample of a run has come. */
export const EvalSampleStatus = enumeration({
  Queued: "queued",
  Generating: "generating",
  ReadyToScore: "ready_to_score",
  Scoring: "scoring",
  Running: "running",
  Completed: "completed",
  Failed: "failed",
});
export type EvalSampleStatus = ValueOf<typeof EvalSampleStatus>;

/** One trial of a run: what was asked, what came back and how it scored. */
export const EvalSampleObject = object({
  id: string,
  object: literal("eval.sample"),
  run_id: string,
  task_id: string,
  model: string,
  sample_index: integer,
  status: EvalSampleStatus,
  dataset_row: nullable(map(json)),
  prompt: string,
  target: nullable(string),
  response_id: nullable(string),
  output_text: nullable(string),
  reasoning: nullable(string),
  extracted_output: nullable(string),
  scores: map(json),
  judge: nullable(map(json)),
  error: nullable(map(json)),
  cost_usd: nullable(number),
  input_tokens: nullable(integer),
  output_tokens: nullable(integer),
  cached_tokens: nullable(integer),
  phase_timings: nullable(map(json)),
  created_at: integer,
  started_at: nullable(integer),
  completed_at: nullable(integer),
});
export interface EvalSampleObject extends ValueOf<typeof EvalSampleObject> {}

/** A page of samples. */
export const EvalSampleList = object({
  object: literal("list"),
  data: list(EvalSampleObject),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface EvalSampleList extends ValueOf<typeof EvalSampleList> {}

/** The recording that a transcription sample was made from. */
export const EvalSampleAudioObject = object({
  object: literal("eval.sample.audio"),
  audio: string,
  sample_index: integer,
  task_id: string,
  model: string,
});
export interface EvalSampleAudioObject extends ValueOf<typeof EvalSampleAudioObject> {}

/** Confirms that the steps of a trial were stored. */
export const EvalSampleTrajectoryUploadedObject = object({
  object: literal("eval.sample.trajectory.uploaded"),
  run_id: string,
  sample_index: integer,
  task_id: string,
  model: string,
  step_count: integer,
  size_bytes: integer,
});
export interface EvalSampleTrajectoryUploadedObject
  extends ValueOf<typeof EvalSampleTrajectoryUploadedObject> {}

/** The steps that a coding agent took in one trial. */
export const UploadEvalSampleTrajectoryRequest = object({
  schema_version: withDefault(string, "ATIF-v1.7"),
  steps: list(json),
  logs: optional(nullable(map(string))),
});
export interface UploadEvalSampleTrajectoryRequest
  extends InputOf<typeof UploadEvalSampleTrajectoryRequest> {}
