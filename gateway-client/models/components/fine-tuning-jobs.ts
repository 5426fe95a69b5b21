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
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { CheckpointMetrics } from "./eval-trials.ts";
import { Method, SupervisedHyperparameters } from "./fine-tuning-methods.ts";

/** How far a job has come. */
export const JobStatus = enumeration({
  ValidatingFiles: "validating_files",
  Queued: "queued",
  Running: "running",
  Succeeded: "succeeded",
  Failed: "failed",
  Cancelled: "cancelled",
});
export type JobStatus = ValueOf<typeof JobStatus>;

/** Why a job failed. */
export const FineTuningError = object({
  code: string,
  message: string,
  param: optional(nullable(string)),
});
export interface FineTuningError extends ValueOf<typeof FineTuningError> {}

/** The outside project that a job reports its training to. */
export const Wandb = object({
  project: string,
  entity: optional(nullable(string)),
  name: optional(nullable(string)),
  tags: optional(nullable(list(string))),
});
export interface Wandb extends ValueOf<typeof Wandb> {}

/** An outside service to which the job reports. */
export const IntegrationObject = object({
  type: literal("wandb"),
  wandb: Wandb,
});
export interface IntegrationObject extends ValueOf<typeof IntegrationObject> {}

/** One fine-tuning job as the gateway reports it. */
export const FineTuningJob = object({
  id: string,
  object: literal("fine_tuning.job"),
  created_at: integer,
  model: string,
  training_file: string,
  validation_file: optional(nullable(string)),
  fine_tuned_model: optional(nullable(string)),
  organization_id: string,
  status: JobStatus,
  result_files: list(string),
  seed: integer,
  hyperparameters: SupervisedHyperparameters,
  method: optional(nullable(Method)),
  finished_at: optional(nullable(integer)),
  estimated_finish: optional(nullable(integer)),
  trained_tokens: optional(nullable(integer)),
  error: optional(nullable(FineTuningError)),
  integrations: optional(nullable(list(IntegrationObject))),
  metadata: optional(nullable(map(string))),
  suffix: optional(nullable(string)),
});
export interface FineTuningJob extends ValueOf<typeof FineTuningJob> {}

/** The body that creates a fine-tuning job. */
export const CreateFineTuningJobRequest = object({
  model: string,
  training_file: string,
  validation_file: optional(nullable(string)),
  suffix: optional(nullable(string)),
  seed: optional(nullable(integer)),
  hyperparameters: optional(nullable(SupervisedHyperparameters)),
  method: optional(nullable(Method)),
  integrations: optional(nullable(list(IntegrationObject))),
  metadata: optional(nullable(map(string))),
});
export interface CreateFineTuningJobRequest extends InputOf<typeof CreateFineTuningJobRequest> {}

/** One page of jobs. */
export const ListFineTuningJobsResponse = object({
  object: literal("list"),
  data: list(FineTuningJob),
  has_more: boolean,
});
export interface ListFineTuningJobsResponse extends ValueOf<typeof ListFineTuningJobsResponse> {}

/** How serious an event is. */
export const Level = enumeration({ Info: "info", Warn: "warn", Error: "error" });
export type Level = ValueOf<typeof Level>;

/** Whether an event carries text or measurements. */
export const FineTuningEventType = enumeration({ Message: "message", Metrics: "metrics" });
export type FineTuningEventType = ValueOf<typeof FineTuningEventType>;

/** One progress or log event of a job. */
export const FineTuningEvent = object({
  id: string,
  object: literal("fine_tuning.job.event"),
  created_at: integer,
  level: Level,
  message: string,
  type: optional(nullable(FineTuningEventType)),
  data: optional(nullable(map(json))),
});
export interface FineTuningEvent extends ValueOf<typeof FineTuningEvent> {}

/** One page of a job's events. */
export const ListEventsResponse = object({
  object: literal("list"),
  data: list(FineTuningEvent),
  has_more: boolean,
});
export interface ListEventsResponse extends ValueOf<typeof ListEventsResponse> {}

/** A checkpoint that a job saved at a training step, with the metrics at that step. */
export const FineTuningCheckpoint = object({
  id: string,
  object: literal("fine_tuning.job.checkpoint"),
  created_at: integer,
  fine_tuned_model_checkpoint: string,
  fine_tuning_job_id: string,
  step_number: integer,
  metrics: CheckpointMetrics,
});
export interface FineTuningCheckpoint extends ValueOf<typeof FineTuningCheckpoint> {}

/** One page of a job's checkpoints. */
export const ListCheckpointsResponse = object({
  object: literal("list"),
  data: list(FineTuningCheckpoint),
  has_more: boolean,
  first_id: optional(nullable(string)),
  last_id: optional(nullable(string)),
});
export interface ListCheckpointsResponse extends ValueOf<typeof ListCheckpointsResponse> {}
