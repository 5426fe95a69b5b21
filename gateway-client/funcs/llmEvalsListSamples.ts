/*
 * Describes the GET for one run's samples, with filters by task, model, state and score, and two
 * switches for how much of each sample comes back.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  number,
  object,
  optional,
  string,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Keys are the names for use in code and values the text that is exchanged, so `ReadyToScore`
 * stands for "ready_to_score".
 */
export const QueryParamStatus = enumeration({
  Queued: "queued",
  Generating: "generating",
  ReadyToScore: "ready_to_score",
  Scoring: "scoring",
  Running: "running",
  Completed: "completed",
  Failed: "failed",
});
/**
 * An alias and not an interface, because an interface can extend object types but not a set of
 * strings.
 */
export type QueryParamStatus = InputOf<typeof QueryParamStatus>;

/**
 * `run_id` has to match the `{run_id}` in the path. By default a request asks for 100 samples,
 * with dataset rows but without reasoning. Either score bound can stand alone, and both take
 * fractions.
 */
export const ListEvalSamplesRequest = object({
  run_id: string,
  after: optional(string),
  limit: withDefault(integer, 100),
  task_id: optional(string),
  model: optional(string),
  status: optional(QueryParamStatus),
  score_metric: optional(string),
  score_min: optional(number),
  score_max: optional(number),
  include_dataset_row: withDefault(boolean, true),
  include_reasoning: withDefault(boolean, false),
  sample_index: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListEvalSamplesRequest extends InputOf<typeof ListEvalSamplesRequest> {}

/** One page of a run's samples with all that was recorded. */
export const llmEvalsListSamples = endpoint({
  id: "listEvalSamples",
  at: "GET /api/v1/llm/evals/runs/{run_id}/samples",
  request: ListEvalSamplesRequest,
  answers: answer(200, components.EvalSampleList),
});
