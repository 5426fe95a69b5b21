/*
 * Describes the DELETE call for an evaluation suite, answered with a deletion record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The request has no version field, so it addresses the suite as a whole and not one of its
 * versions.
 */
export const DeleteEvalSuiteRequest = object({
  suite_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteEvalSuiteRequest extends InputOf<typeof DeleteEvalSuiteRequest> {}

/** Deletes a suite with its runs. */
export const llmEvalsDeleteSuite = endpoint({
  id: "deleteEvalSuite",
  at: "DELETE /api/v1/llm/evals/suites/{suite_id}",
  request: DeleteEvalSuiteRequest,
  answers: answer(200, components.EvalSuiteDeletedObject),
});
