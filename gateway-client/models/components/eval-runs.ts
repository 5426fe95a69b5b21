/*
 * Describes, as runtime schemas paired with static types of the same name, the requests that start
 * an evaluation run directly or put it on a schedule. One shared set of run settings feeds both
 * paths: a direct run carries them at its top level, while a schedule nests them under its run
 * field. The generation settings sit inside that shared set, so both paths accept the same ones.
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
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { PrefillThink, ServiceTier, Stop, Truncation } from "./response-settings.ts";

/** The generation settings of the model calls of a run. */
export const EvalGenerationConfig = extensible({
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
  tools: optional(list(json)),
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
/**
 * Shares its name with the constant above; TypeScript keeps types and values apart, so one import
 * serves for both.
 */
export interface EvalGenerationConfig extends InputOf<typeof EvalGenerationConfig> {}

/**
 * A plain record of fields, not a schema, so that it can be spread into one object and wrapped
 * whole as another. A field added here appears in direct runs and in schedules alike; a required
 * one, as models is, would bind both.
 */
const runSettings = {
  models: list(string),
  task_ids: optional(list(string)),
  judge_model: optional(string),
  embedding_model: optional(string),
  generation: optional(EvalGenerationConfig),
  generation_concurrency: optional(integer),
  concurrency: optional(integer),
  grader_concurrency: optional(integer),
  max_samples_per_task: optional(integer),
  max_workflow_sample_activities: optional(integer),
};

/** Starts a run of a suite. */
export const CreateEvalRunRequest = object({
  suite_id: string,
  suite_version: optional(integer),
  ...runSettings,
  metadata: optional(map(string)),
});
export interface CreateEvalRunRequest extends InputOf<typeof CreateEvalRunRequest> {}

/** What happens when a run is due while the one before it is still going. */
export const EvalScheduleOverlapPolicy = enumeration({
  Skip: "skip",
  BufferOne: "buffer_one",
  AllowAll: "allow_all",
});
export type EvalScheduleOverlapPolicy = ValueOf<typeof EvalScheduleOverlapPolicy>;

/** The settings of the runs that a schedule starts. */
export const EvalScheduleRunConfig = object(runSettings);
/**
 * Holds no suite_id, suite_version or metadata, since the schedule carries these itself.
 */
export interface EvalScheduleRunConfig extends InputOf<typeof EvalScheduleRunConfig> {}

/** Runs a suite again and again, by the clock or at an interval. */
export const CreateEvalScheduleRequest = object({
  name: string,
  description: optional(string),
  suite_id: string,
  suite_version: optional(integer),
  cron: optional(string),
  interval_seconds: optional(integer),
  timezone: withDefault(string, "UTC"),
  overlap_policy: optional(EvalScheduleOverlapPolicy),
  enabled: withDefault(boolean, true),
  webhook_url: optional(string),
  webhook_secret: optional(string),
  run: EvalScheduleRunConfig,
  metadata: optional(map(string)),
});
/**
 * With timezone and enabled left out, the defaults make it an enabled schedule in UTC.
 */
export interface CreateEvalScheduleRequest extends InputOf<typeof CreateEvalScheduleRequest> {}

/** Changes to a schedule; what is left out stays as it was. */
export const UpdateEvalScheduleRequest = object({
  name: optional(string),
  description: optional(nullable(string)),
  suite_version: optional(nullable(integer)),
  cron: optional(nullable(string)),
  interval_seconds: optional(nullable(integer)),
  timezone: optional(string),
  overlap_policy: optional(EvalScheduleOverlapPolicy),
  enabled: optional(boolean),
  webhook_url: optional(nullable(string)),
  webhook_secret: optional(nullable(string)),
  run: optional(EvalScheduleRunConfig),
  metadata: optional(map(string)),
});
/**
 * Has no defaults, unlike creation: a default of true for enabled could switch a paused schedule
 * back on when only its name was to change. Fields marked nullable also accept null, which is
 * distinct from leaving them out. A run given here must be complete enough to include models, even
 * to change only concurrency. The suite_id cannot be changed.
 */
export interface UpdateEvalScheduleRequest extends InputOf<typeof UpdateEvalScheduleRequest> {}

/** Confirms that a schedule was deleted; its runs remain. */
export const EvalScheduleDeletedObject = object({
  id: string,
  object: literal("eval.schedule.deleted"),
  deleted: boolean,
});
export interface EvalScheduleDeletedObject extends ValueOf<typeof EvalScheduleDeletedObject> {}
