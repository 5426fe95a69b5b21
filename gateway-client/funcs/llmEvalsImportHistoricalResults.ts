/*
 * Describes a POST that sends an import order together with a Hugging Face token and reads the
 * import's record from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The token is required, while the on-behalf value may be left out. The `components.` prefix keeps
 * the schema of the inner part apart from this constant of the same name.
 */
export const ImportHistoricalEvalResultsRequest = object({
  "X-HuggingFace-Token": string,
  "X-On-Behalf-Of": optional(string),
  ImportHistoricalEvalResultsRequest: components.ImportHistoricalEvalResultsRequest,
});
export interface ImportHistoricalEvalResultsRequest
  extends InputOf<typeof ImportHistoricalEvalResultsRequest> {}

/** Takes earlier results from a dataset repository as completed runs. */
export const llmEvalsImportHistoricalResults = endpoint({
  id: "importHistoricalEvalResults",
  at: "POST /api/v1/llm/evals/imports/huggingface-results",
  request: ImportHistoricalEvalResultsRequest,
  answers: answer(200, components.EvalHistoricalImportObject),
});
