/*
 * Describes the call that posts more trials to an existing evaluation run and returns the run's
 * record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * The run is chosen by run_id in the path, and the trials go in the body, so one call adds to one
 * run.
 */
export const AppendAgentEvalTrialsRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
  AppendAgentTrialsRequest: components.AppendAgentTrialsRequest,
});
export interface AppendAgentEvalTrialsRequest extends InputOf<typeof AppendAgentEvalTrialsRequest> {}

/** Adds finished trials to an agent run that is still open. */
export const llmEvalsAppendAgentTrials = endpoint({
  id: "appendAgentEvalTrials",
  at: "POST /api/v1/llm/evals/runs/{run_id}/trials",
  request: AppendAgentEvalTrialsRequest,
  answers: answer(200, EvalRun),
});
