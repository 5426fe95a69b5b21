/*
 * Describes the read of one sample's trajectory from an evaluation run, with the answer's schema
 * defined here beside the request.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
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
} from "../lib/schema.ts";

/**
 * The object field has to be exactly "eval.sample.trajectory". Steps are open JSON and a single
 * step can be null, so check each before reading it; logs is either null or a map of strings.
 */
export const GetEvalSampleTrajectoryResponseBody = object({
  object: literal("eval.sample.trajectory"),
  run_id: string,
  sample_index: integer,
  task_id: string,
  model: string,
  schema_version: string,
  step_count: integer,
  size_bytes: integer,
  steps: list(nullable(json)),
  logs: nullable(map(string)),
});
export interface GetEvalSampleTrajectoryResponseBody
  extends ValueOf<typeof GetEvalSampleTrajectoryResponseBody> {}

/**
 * Both run_id and sample_index are required by the path, while model and task_id may be omitted.
 */
export const GetEvalSampleTrajectoryRequest = object({
  run_id: string,
  sample_index: integer,
  model: optional(string),
  task_id: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalSampleTrajectoryRequest extends InputOf<typeof GetEvalSampleTrajectoryRequest> {}

/** The steps and logs of one coding agent's trial. */
export const llmEvalsGetSampleTrajectory = endpoint({
  id: "getEvalSampleTrajectory",
  at: "GET /api/v1/llm/evals/runs/{run_id}/samples/{sample_index}/trajectory",
  request: GetEvalSampleTrajectoryRequest,
  answers: answer(200, GetEvalSampleTrajectoryResponseBody),
});
