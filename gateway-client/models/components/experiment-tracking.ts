import {
  enumeration,
  integer,
  list,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** A label of an experiment, a run or a dataset: a key with its value. */
export const Tag = object({
  key: string,
  value: string,
});
export interface Tag extends ValueOf<typeof Tag> {}

/** One measurement of a run. */
export const Metric = object({
  key: string,
  value: number,
  timestamp: integer,
  step: optional(integer),
});
export interface Metric extends ValueOf<typeof Metric> {}

/** A dataset that a run used. */
export const Dataset = object({
  name: string,
  digest: string,
  source_type: string,
  source: string,
  schema: optional(string),
  profile: optional(string),
});
export interface Dataset extends ValueOf<typeof Dataset> {}

/** A dataset with the tags of its use by a run. */
export const DatasetInput = object({
  dataset: Dataset,
  tags: optional(list(Tag)),
});
export interface DatasetInput extends ValueOf<typeof DatasetInput> {}

/** A named collection of runs. */
export const Experiment = object({
  experiment_id: string,
  name: string,
  artifact_location: optional(string),
  lifecycle_stage: optional(string),
  tags: optional(list(Tag)),
  creation_time: optional(integer),
  last_update_time: optional(integer),
});
export interface Experiment extends ValueOf<typeof Experiment> {}

/** How far a tracked run has come. */
export const RunInfoStatus = enumeration({
  Running: "RUNNING",
  Scheduled: "SCHEDULED",
  Finished: "FINISHED",
  Failed: "FAILED",
  Killed: "KILLED",
});
export type RunInfoStatus = ValueOf<typeof RunInfoStatus>;

/** Which run it is, when it ran and how far it has come. */
export const RunInfo = object({
  run_id: string,
  run_uuid: optional(string),
  run_name: optional(string),
  experiment_id: string,
  user_id: optional(string),
  status: optional(RunInfoStatus),
  start_time: optional(integer),
  end_time: optional(integer),
  artifact_uri: optional(string),
  lifecycle_stage: optional(string),
});
export interface RunInfo extends ValueOf<typeof RunInfo> {}

/** What was logged for the run. */
export const RunData = object({
  metrics: optional(list(Metric)),
  params: optional(list(Tag)),
  tags: optional(list(Tag)),
});
export interface RunData extends ValueOf<typeof RunData> {}

/** The datasets that a run used. */
export const RunInputs = object({
  dataset_inputs: optional(list(DatasetInput)),
});
export interface RunInputs extends ValueOf<typeof RunInputs> {}

/** One run of an experiment, with all that was logged for it. */
export const Run = object({
  info: RunInfo,
  data: optional(RunData),
  inputs: optional(RunInputs),
});
export interface Run extends ValueOf<typeof Run> {}

/** A parameter of a run, which is written like a tag. */
export { Tag as Param };
