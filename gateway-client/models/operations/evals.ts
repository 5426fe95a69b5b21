/*
 * Declares the schemas and static types for evaluation suite versions, schedules, runs and run
 * listings. Generation settings, built from small unions and enumerations, sit inside both the run
 * template of a schedule and the record of an actual run, while a manifest sits inside a suite
 * version. Runs are finally collected in a list envelope with paging fields. Many operation names
 * are aliases of one shape, so an edit to a schema reaches all the operations that share it.
 */
import {
  boolean,
  enumeration,
  extensible,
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
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import * as components from "../../models/components/index.ts";

/**
 * One stop sequence may be given as a plain string and several as a list, so "END" and ["END"] are
 * both valid. Readers have to handle the two forms, since nothing here turns one into the other.
 */
export const Stop = union(string, list(string));
export type Stop = ValueOf<typeof Stop>;
export {
  Stop as AppendAgentEvalTrialsStop,
  Stop as CancelEvalRunStop,
  Stop as CreateEvalScheduleStop,
  Stop as GetEvalRunStop,
  Stop as GetEvalScheduleStop,
  Stop as ImportAgentEvalRunStop,
  Stop as ListEvalRunsStop,
  Stop as ListEvalScheduleRunsStop,
  Stop as ListEvalSchedulesStop,
  Stop as ListEvalSuiteLeaderboardRunsStop,
  Stop as RerunFailedEvalSamplesStop,
  Stop as RetryFailedEvalRunStop,
  Stop as TriggerEvalScheduleStop,
  Stop as UpdateEvalScheduleStop,
};

/**
 * Either a switch or a text. Test with typeof and not by truthiness: the string "false" is truthy,
 * yet it belongs to the text branch and is not the boolean false.
 */
export const PrefillThink = union(boolean, string);
export type PrefillThink = ValueOf<typeof PrefillThink>;
export {
  PrefillThink as AppendAgentEvalTrialsPrefillThink,
  PrefillThink as CancelEvalRunPrefillThink,
  PrefillThink as CreateEvalSchedulePrefillThink,
  PrefillThink as GetEvalRunPrefillThink,
  PrefillThink as GetEvalSchedulePrefillThink,
  PrefillThink as ImportAgentEvalRunPrefillThink,
  PrefillThink as ListEvalRunsPrefillThink,
  PrefillThink as ListEvalScheduleRunsPrefillThink,
  PrefillThink as ListEvalSchedulesPrefillThink,
  PrefillThink as ListEvalSuiteLeaderboardRunsPrefillThink,
  PrefillThink as RerunFailedEvalSamplesPrefillThink,
  PrefillThink as RetryFailedEvalRunPrefillThink,
  PrefillThink as TriggerEvalSchedulePrefillThink,
  PrefillThink as UpdateEvalSchedulePrefillThink,
};

export const Truncation = enumeration({ Auto: "auto", Disabled: "disabled" });
export type Truncation = ValueOf<typeof Truncation>;
export {
  Truncation as AppendAgentEvalTrialsTruncation,
  Truncation as CancelEvalRunTruncation,
  Truncation as CreateEvalScheduleTruncation,
  Truncation as GetEvalRunTruncation,
  Truncation as GetEvalScheduleTruncation,
  Truncation as ImportAgentEvalRunTruncation,
  Truncation as ListEvalRunsTruncation,
  Truncation as ListEvalScheduleRunsTruncation,
  Truncation as ListEvalSchedulesTruncation,
  Truncation as ListEvalSuiteLeaderboardRunsTruncation,
  Truncation as RerunFailedEvalSamplesTruncation,
  Truncation as RetryFailedEvalRunTruncation,
  Truncation as TriggerEvalScheduleTruncation,
  Truncation as UpdateEvalScheduleTruncation,
};

export const ServiceTier = enumeration({
  Auto: "auto",
  Default: "default",
  Flex: "flex",
  Priority: "priority",
});
export type ServiceTier = ValueOf<typeof ServiceTier>;
export {
  ServiceTier as AppendAgentEvalTrialsServiceTier,
  ServiceTier as CancelEvalRunServiceTier,
  ServiceTier as CreateEvalScheduleServiceTier,
  ServiceTier as GetEvalRunServiceTier,
  ServiceTier as GetEvalScheduleServiceTier,
  ServiceTier as ImportAgentEvalRunServiceTier,
  ServiceTier as ListEvalRunsServiceTier,
  ServiceTier as ListEvalScheduleRunsServiceTier,
  ServiceTier as ListEvalSchedulesServiceTier,
  ServiceTier as ListEvalSuiteLeaderboardRunsServiceTier,
  ServiceTier as RerunFailedEvalSamplesServiceTier,
  ServiceTier as RetryFailedEvalRunServiceTier,
  ServiceTier as TriggerEvalScheduleServiceTier,
  ServiceTier as UpdateEvalScheduleServiceTier,
};

/**
 * The one record here built with extensible instead of object; keep that when editing, since it
 * governs how keys outside this list are treated. Every listed field is optional, so {} is a valid
 * value. Some settings come in similar pairs, such as stop with until and max_output_tokens with
 * max_gen_toks. The schema does not make them exclusive, so both of a pair may be set. Note that
 * until accepts just a list, while stop also accepts a single string.
 */
export const Generation = extensible({
  instructions: optional(string),
  temperature: optional(number),
  top_p: optional(number),
  max_output_tokens: optional(integer),
  max_gen_toks: optional(integer),
  stop: optional(Stop),
  until: optional(list(string)),
  max_tool_calls: optional(integer),
  reasoning: optional(json),
  text: optional(json),
  tools: optional(list(nullable(json))),
  tool_choice: optional(json),
  parallel_tool_calls: optional(boolean),
  truncation: optional(Truncation),
  service_tier: optional(ServiceTier),
  presence_penalty: optional(number),
  frequency_penalty: optional(number),
  top_k: optional(integer),
  min_p: optional(number),
  repetition_penalty: optional(number),
  do_sample: optional(boolean),
  extra_body: optional(map(json)),
  chat_template_kwargs: optional(map(json)),
  prefill_think: optional(PrefillThink),
  use_cache: optional(boolean),
  timeout_seconds: optional(integer),
  max_retries: optional(integer),
  max_empty_retries: optional(integer),
});
export interface Generation extends ValueOf<typeof Generation> {}
export {
  Generation as AppendAgentEvalTrialsGeneration,
  Generation as CancelEvalRunGeneration,
  Generation as CreateEvalScheduleGeneration,
  Generation as GetEvalRunGeneration,
  Generation as GetEvalScheduleGeneration,
  Generation as ImportAgentEvalRunGeneration,
  Generation as ListEvalRunsGeneration,
  Generation as ListEvalScheduleRunsGeneration,
  Generation as ListEvalSchedulesGeneration,
  Generation as ListEvalSuiteLeaderboardRunsGeneration,
  Generation as RerunFailedEvalSamplesGeneration,
  Generation as RetryFailedEvalRunGeneration,
  Generation as TriggerEvalScheduleGeneration,
  Generation as UpdateEvalScheduleGeneration,
};

/**
 * The three counts are independent fields with no stated sum. With total 10, completed 7 and
 * failed 1, two samples are in neither group, so do not derive failed as total minus completed.
 */
export const RequestCounts = object({
  total: integer,
  completed: integer,
  failed: integer,
});
export interface RequestCounts extends ValueOf<typeof RequestCounts> {}
export {
  RequestCounts as AppendAgentEvalTrialsRequestCounts,
  RequestCounts as CancelEvalRunRequestCounts,
  RequestCounts as GetEvalRunRequestCounts,
  RequestCounts as ImportAgentEvalRunRequestCounts,
  RequestCounts as ListEvalRunsRequestCounts,
  RequestCounts as ListEvalScheduleRunsRequestCounts,
  RequestCounts as ListEvalSuiteLeaderboardRunsRequestCounts,
  RequestCounts as RerunFailedEvalSamplesRequestCounts,
  RequestCounts as RetryFailedEvalRunRequestCounts,
};

/**
 * A manifest without schema_version gets the default text, so the derived type has the field
 * always present. Entries of tasks are untyped JSON and may be null, so check each one before
 * reading its properties.
 */
export const Manifest = object({
  schema_version: withDefault(string, "2026-05-27"),
  tasks: list(nullable(json)),
  metadata: optional(map(json)),
});
export interface Manifest extends ValueOf<typeof Manifest> {}
export { Manifest as GetEvalSuiteVersionManifest, Manifest as ListEvalSuiteVersionsManifest };

/**
 * Restricts the status by which runs are listed. It is declared apart from
 * components.EvalRunStatus, which types the status on a run, so a new status has to be considered
 * in both places. "cancelling" and "cancelled" are separate values, and filtering by one does not
 * name the other.
 */
export const EvalRunStatusFilter = enumeration({
  Queued: "queued",
  InProgress: "in_progress",
  Finalizing: "finalizing",
  Completed: "completed",
  Failed: "failed",
  Cancelling: "cancelling",
  Cancelled: "cancelled",
});
/**
 * InputOf is used because callers supply this value as a query parameter; the other types here
 * describe values through ValueOf.
 */
export type EvalRunStatusFilter = InputOf<typeof EvalRunStatusFilter>;
export {
  EvalRunStatusFilter as ListEvalRunsQueryParamStatus,
  EvalRunStatusFilter as ListEvalScheduleRunsQueryParamStatus,
};

/**
 * Holds the template from which a schedule starts its runs. Only models is required. The suite is
 * not named here but on the enclosing EvalSchedule. The concurrency fields are separate settings,
 * and the schema derives none of them from another.
 */
export const Run = object({
  models: list(string),
  task_ids: optional(list(string)),
  judge_model: optional(string),
  embedding_model: optional(string),
  generation: optional(Generation),
  generation_concurrency: optional(integer),
  concurrency: optional(integer),
  grader_concurrency: optional(integer),
  max_samples_per_task: optional(integer),
  max_workflow_sample_activities: optional(integer),
});
export interface Run extends ValueOf<typeof Run> {}
export {
  Run as GetEvalScheduleRun,
  Run as ListEvalSchedulesRun,
  Run as TriggerEvalScheduleRun,
  Run as UpdateEvalScheduleRun,
};

/**
 * The timing fields cron and interval_seconds are both nullable, and the schema does not require
 * exactly one, so code that reads the timing must check each. A null suite_version means no
 * particular version is recorded on the schedule, whereas an EvalRun always carries one. The
 * last_run_status field is a plain string, not the run status enumeration, so narrow it before
 * comparing the two.
 */
export const EvalSchedule = object({
  id: string,
  object: literal("eval.schedule"),
  name: string,
  description: nullable(string),
  suite_id: string,
  suite_version: nullable(integer),
  cron: nullable(string),
  interval_seconds: nullable(integer),
  timezone: string,
  overlap_policy: components.EvalScheduleOverlapPolicy,
  enabled: boolean,
  webhook_url: nullable(string),
  webhook_configured: boolean,
  run: Run,
  metadata: map(string),
  last_run_id: nullable(string),
  last_run_at: nullable(integer),
  last_run_status: nullable(string),
  next_run_at: nullable(integer),
  created_at: integer,
  updated_at: integer,
});
export interface EvalSchedule extends ValueOf<typeof EvalSchedule> {}
/**
 * Triggering a schedule answers with the schedule and not with a run. The run has to be reached
 * through last_run_id, which may be null.
 */
export {
  EvalSchedule as CreateEvalScheduleResponseBody,
  EvalSchedule as GetEvalScheduleResponseBody,
  EvalSchedule as ListEvalSchedulesData,
  EvalSchedule as TriggerEvalScheduleResponseBody,
  EvalSchedule as UpdateEvalScheduleResponseBody,
};

/**
 * The dataset files are referenced by id, not embedded, while the manifest is carried in full.
 * Both id and the pair of suite_id and version appear; EvalRun repeats them as suite_version_id,
 * suite_id and suite_version.
 */
export const EvalSuiteVersion = object({
  id: string,
  object: literal("eval.suite.version"),
  suite_id: string,
  version: integer,
  manifest: Manifest,
  dataset_file_ids: list(string),
  metadata: map(string),
  created_at: integer,
});
export interface EvalSuiteVersion extends ValueOf<typeof EvalSuiteVersion> {}
export {
  EvalSuiteVersion as CreateEvalSuiteVersionResponseBody,
  EvalSuiteVersion as GetEvalSuiteVersionResponseBody,
  EvalSuiteVersion as ListEvalSuiteVersionsData,
};

/**
 * Unset values are null here, where the Run template leaves the key out: task_ids, judge_model and
 * embedding_model are optional there and nullable here, so copying one to the other needs a
 * conversion. Generation is required, though it may be empty. A null cost_usd means no figure is
 * given and should not be shown as 0. Each outcome has its own nullable timestamp, so read status
 * to learn the outcome and not completed_at alone.
 */
export const EvalRun = object({
  id: string,
  object: literal("eval.run"),
  suite_id: string,
  suite_version: integer,
  suite_version_id: string,
  org_id: string,
  team_id: string,
  status: components.EvalRunStatus,
  models: list(string),
  task_ids: nullable(list(string)),
  judge_model: nullable(string),
  embedding_model: nullable(string),
  generation: Generation,
  request_counts: RequestCounts,
  metrics: nullable(map(json)),
  error: nullable(map(json)),
  artifact_file_ids: list(string),
  metadata: map(string),
  agent_name: nullable(string),
  agent_version: nullable(string),
  agent_effort: nullable(string),
  cost_usd: nullable(number),
  created_at: integer,
  started_at: nullable(integer),
  completed_at: nullable(integer),
  cancelled_at: nullable(integer),
  failed_at: nullable(integer),
});
export interface EvalRun extends ValueOf<typeof EvalRun> {}
/**
 * Cancelling, retrying and rerunning return the same full record as a plain get, so callers can
 * replace their copy of the run with the reply.
 */
export {
  EvalRun as AppendAgentEvalTrialsResponseBody,
  EvalRun as CancelEvalRunResponseBody,
  EvalRun as CreateEvalRunResponseBody,
  EvalRun as GetEvalRunResponseBody,
  EvalRun as ImportAgentEvalRunResponseBody,
  EvalRun as ListEvalRunsData,
  EvalRun as ListEvalScheduleRunsData,
  EvalRun as ListEvalSuiteLeaderboardRunsData,
  EvalRun as RerunFailedEvalSamplesResponseBody,
  EvalRun as RetryFailedEvalRunResponseBody,
};

/**
 * Both first_id and last_id may be missing, as the type allows for a page without entries. Since
 * has_more is independent of them, check that last_id is defined before using it to ask for the
 * next page.
 */
export const EvalRunList = object({
  object: literal("list"),
  data: list(EvalRun),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface EvalRunList extends ValueOf<typeof EvalRunList> {}
export { EvalRunList as ListEvalRunsResponseBody, EvalRunList as ListEvalScheduleRunsResponseBody };
