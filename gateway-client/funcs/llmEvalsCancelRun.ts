/*
 * Describes the cancel call for an evaluation run, answered with the run in the shared run schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * Cancelling takes no reason or option, just the run_id that the path needs.
 */
export const CancelEvalRunRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface CancelEvalRunRequest extends InputOf<typeof CancelEvalRunRequest> {}

/** Stops a run that is queued or running. */
export const llmEvalsCancelRun = endpoint({
  id: "cancelEvalRun",
  at: "POST /api/v1/llm/evals/runs/{run_id}/cancel",
  request: CancelEvalRunRequest,
  answers: answer(200, EvalRun),
});
