/*
 * Describes the call that imports an agent's finished work as an evaluation run and returns it in
 * the shared run schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * No run_id is taken, because the import creates the run; its data goes under
 * ImportAgentRunRequest.
 */
export const ImportAgentEvalRunRequest = object({
  "X-On-Behalf-Of": optional(string),
  ImportAgentRunRequest: components.ImportAgentRunRequest,
});
export interface ImportAgentEvalRunRequest extends InputOf<typeof ImportAgentEvalRunRequest> {}

/** Records a coding agent's run that took place elsewhere, with its trials. */
export const llmEvalsImportAgentRun = endpoint({
  id: "importAgentEvalRun",
  at: "POST /api/v1/llm/evals/imports/agent-run",
  request: ImportAgentEvalRunRequest,
  answers: answer(200, EvalRun),
});
