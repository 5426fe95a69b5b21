/*
 * Describes the call that posts a new version under an existing suite and returns that version,
 * not the suite record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EvalSuiteVersion } from "../models/operations/evals.ts";

/**
 * The suite_id selects the parent in the path, and the version's content goes in the body; no
 * version number is a field here.
 */
export const CreateEvalSuiteVersionRequest = object({
  suite_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateEvalSuiteVersionRequest: components.CreateEvalSuiteVersionRequest,
});
export interface CreateEvalSuiteVersionRequest extends InputOf<typeof CreateEvalSuiteVersionRequest> {}

/** Adds a version to a suite. */
export const llmEvalsCreateSuiteVersion = endpoint({
  id: "createEvalSuiteVersion",
  at: "POST /api/v1/llm/evals/suites/{suite_id}/versions",
  request: CreateEvalSuiteVersionRequest,
  answers: answer(200, EvalSuiteVersion),
});
