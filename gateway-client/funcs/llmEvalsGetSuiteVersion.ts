/*
 * Describes the read of a single suite version, in the schema that creating a version also
 * returns.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import { EvalSuiteVersion } from "../models/operations/evals.ts";

/**
 * The version is an integer and, unlike the leaderboard's suite_version, required, since it is
 * part of the path.
 */
export const GetEvalSuiteVersionRequest = object({
  suite_id: string,
  version: integer,
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalSuiteVersionRequest extends InputOf<typeof GetEvalSuiteVersionRequest> {}

/** One version of a suite with its tasks. */
export const llmEvalsGetSuiteVersion = endpoint({
  id: "getEvalSuiteVersion",
  at: "GET /api/v1/llm/evals/suites/{suite_id}/versions/{version}",
  request: GetEvalSuiteVersionRequest,
  answers: answer(200, EvalSuiteVersion),
});
