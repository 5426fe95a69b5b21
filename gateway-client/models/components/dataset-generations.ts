import {
  dateTime,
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
import { Limits } from "./dataset-generators.ts";

/** Where a new generation is to write its output. */
export const OutputSpec = object({
  repo: string,
  revision: withDefault(string, "main"),
});
export interface OutputSpec extends InputOf<typeof OutputSpec> {}

/** The limits asked for a new generation. */
export const LimitsRequest = object({
  max_runtime_hours: optional(nullable(number)),
  max_cost: optional(nullable(number)),
  max_llm_calls: optional(nullable(integer)),
});
export interface LimitsRequest extends InputOf<typeof LimitsRequest> {}

/** Starts a generation: which generator, with which parameters, and where its rows go. */
export const CreateGeneration = object({
  generator_id: string,
  params: map(json),
  output: OutputSpec,
  inputs: optional(map(string)),
  limits: optional(nullable(LimitsRequest)),
  name: optional(nullable(string)),
  derived_from: optional(list(string)),
});
export interface CreateGeneration extends InputOf<typeof CreateGeneration> {}

/** Who created a generation. */
export const CreatedBy = object({
  user_id: string,
  team_id: nullable(string),
  api_key_id: nullable(string),
});
export interface CreatedBy extends ValueOf<typeof CreatedBy> {}

/** The generator, and its version, that a generation runs. */
export const GeneratorRef = object({
  id: string,
  version: string,
});
export interface GeneratorRef extends ValueOf<typeof GeneratorRef> {}

/** Where a generation writes its output. */
export const OutputRef = object({
  repo: string,
  revision: string,
  commit: optional(nullable(string)),
});
export interface OutputRef extends ValueOf<typeof OutputRef> {}

/** The models that a generation uses. */
export const LlmRef = object({
  models: list(string),
});
export interface LlmRef extends ValueOf<typeof LlmRef> {}

/** The job that runs a generation. */
export const JobRef = object({
  name: string,
  attempt: integer,
});
export interface JobRef extends ValueOf<typeof JobRef> {}

const generation = {
  id: string,
  state: string,
  reason: nullable(map(json)),
  generator: GeneratorRef,
  params: map(json),
  params_hash: string,
  output: OutputRef,
  inputs: map(string),
  counts: nullable(map(integer)),
  llm: LlmRef,
  limits: Limits,
  usage: nullable(map(json)),
  job: nullable(JobRef),
  name: nullable(string),
  derived_from: list(string),
  created_by: CreatedBy,
  created_at: dateTime,
  started_at: nullable(dateTime),
  terminal_at: nullable(dateTime),
};

/** One run of a generator. */
export const Generation = object(generation);
export interface Generation extends ValueOf<typeof Generation> {}

/** A generation just created, and which one it duplicates, if any. */
export const GenerationCreated = object({
  ...generation,
  duplicate_of: optional(nullable(string)),
});
export interface GenerationCreated extends ValueOf<typeof GenerationCreated> {}

/** One page of generations. */
export const PageGeneration = object({
  data: list(Generation),
  next_cursor: optional(nullable(string)),
  total: optional(nullable(integer)),
});
export interface PageGeneration extends ValueOf<typeof PageGeneration> {}

/** One thing that happened in a generation. */
export const Event = object({
  type: string,
  timestamp: dateTime,
  data: optional(nullable(map(json))),
});
export interface Event extends ValueOf<typeof Event> {}

/** What happened in a generation so far. */
export const EventList = object({
  data: list(Event),
});
export interface EventList extends ValueOf<typeof EventList> {}

/** One line of a generation's log. */
export const LogLine = object({
  timestamp: dateTime,
  stream: string,
  message: string,
});
export interface LogLine extends ValueOf<typeof LogLine> {}

/** One page of a generation's log. */
export const PageLogLine = object({
  data: list(LogLine),
  next_cursor: optional(nullable(string)),
  total: optional(nullable(integer)),
});
export interface PageLogLine extends ValueOf<typeof PageLogLine> {}
