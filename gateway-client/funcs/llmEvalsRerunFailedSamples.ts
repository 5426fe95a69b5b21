/*
 * Describes a POST that names a run by its id and reads an evaluation run from the 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * No samples can be picked here: the request carries just the run's id, which fills `{run_id}` in
 * the path.
 */
export const RerunFailedEvalSamplesRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface RerunFailedEvalSamplesRequest extends InputOf<typeof RerunFailedEvalSamplesRequest> {}

/** Runs only the failed samples of a completed run again. */
export const llmEvalsRerunFailedSamples = endpoint({
  id: "rerunFailedEvalSamples",
  at: "POST /api/v1/llm/evals/runs/{run_id}/rerun-failed",
  request: RerunFailedEvalSamplesRequest,
  answers: answer(200, EvalRun),
});
