/*
 * Describes the read of one evaluation run, in the same schema that creating or cancelling
 * returns.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * The run_id key and the route's placeholder must keep the same name.
 */
export const GetEvalRunRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalRunRequest extends InputOf<typeof GetEvalRunRequest> {}

/** One run. */
export const llmEvalsGetRun = endpoint({
  id: "getEvalRun",
  at: "GET /api/v1/llm/evals/runs/{run_id}",
  request: GetEvalRunRequest,
  answers: answer(200, EvalRun),
});
