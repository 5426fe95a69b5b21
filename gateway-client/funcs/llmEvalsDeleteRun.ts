/*
 * Describes the DELETE call for an evaluation run, answered with a deletion record, not the run.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * One run_id per request, so removing several runs takes several calls.
 */
export const DeleteEvalRunRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteEvalRunRequest extends InputOf<typeof DeleteEvalRunRequest> {}

/** Marks a run as deleted. */
export const llmEvalsDeleteRun = endpoint({
  id: "deleteEvalRun",
  at: "DELETE /api/v1/llm/evals/runs/{run_id}",
  request: DeleteEvalRunRequest,
  answers: answer(200, components.EvalRunDeletedObject),
});
