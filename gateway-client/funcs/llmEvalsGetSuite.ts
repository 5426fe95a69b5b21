/*
 * Describes the read of a suite's record; a particular version has its own route and schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The suite_id fills the path, and there is no field to pick a version.
 */
export const GetEvalSuiteRequest = object({
  suite_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalSuiteRequest extends InputOf<typeof GetEvalSuiteRequest> {}

/** One suite's record. */
export const llmEvalsGetSuite = endpoint({
  id: "getEvalSuite",
  at: "GET /api/v1/llm/evals/suites/{suite_id}",
  request: GetEvalSuiteRequest,
  answers: answer(200, components.EvalSuiteObject),
});
