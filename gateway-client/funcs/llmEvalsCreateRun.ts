/*
 * Describes the call that creates an evaluation run and answers with the run record, whose id
 * later calls use to follow or cancel it.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * Choices about the run belong inside CreateEvalRunRequest, not at this level.
 */
export const CreateEvalRunRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateEvalRunRequest: components.CreateEvalRunRequest,
});
export interface CreateEvalRunRequest extends InputOf<typeof CreateEvalRunRequest> {}

/** Starts a run of a suite over models and tasks. */
export const llmEvalsCreateRun = endpoint({
  id: "createEvalRun",
  at: "POST /api/v1/llm/evals/runs",
  request: CreateEvalRunRequest,
  answers: answer(200, EvalRun),
});
