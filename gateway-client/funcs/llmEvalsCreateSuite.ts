/*
 * Describes the call that creates an evaluation suite and returns the suite's record on status
 * 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * There is no suite_id to pass, as the suite is new; its definition goes under
 * CreateEvalSuiteRequest.
 */
export const CreateEvalSuiteRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateEvalSuiteRequest: components.CreateEvalSuiteRequest,
});
export interface CreateEvalSuiteRequest extends InputOf<typeof CreateEvalSuiteRequest> {}

/** Creates a suite from its tasks. */
export const llmEvalsCreateSuite = endpoint({
  id: "createEvalSuite",
  at: "POST /api/v1/llm/evals/suites",
  request: CreateEvalSuiteRequest,
  answers: answer(200, components.EvalSuiteObject),
});
