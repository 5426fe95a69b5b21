/*
 * Describes the GET that pages through suites, with a cursor and a page size but no filters.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Every field may be left out, so an empty request is valid and asks for the first 20 suites.
 */
export const ListEvalSuitesRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  "X-On-Behalf-Of": optional(string),
});
export interface ListEvalSuitesRequest extends InputOf<typeof ListEvalSuitesRequest> {}

/** One page of the suites. */
export const llmEvalsListSuites = endpoint({
  id: "listEvalSuites",
  at: "GET /api/v1/llm/evals/suites",
  request: ListEvalSuitesRequest,
  answers: answer(200, components.EvalSuiteList),
});
