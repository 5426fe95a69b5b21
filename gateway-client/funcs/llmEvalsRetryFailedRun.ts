/*
 * Describes a POST that acts on a whole run, given by its id, and reads that run's record from the
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * Has the same fields as the request for rerunning failed samples, so the path alone tells the two
 * calls apart.
 */
export const RetryFailedEvalRunRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface RetryFailedEvalRunRequest extends InputOf<typeof RetryFailedEvalRunRequest> {}

/** Puts a failed or cancelled run back in the queue. */
export const llmEvalsRetryFailedRun = endpoint({
  id: "retryFailedEvalRun",
  at: "POST /api/v1/llm/evals/runs/{run_id}/retry",
  request: RetryFailedEvalRunRequest,
  answers: answer(200, EvalRun),
});
