/*
 * Describes the read of a suite's leaderboard, which can be narrowed by version, agent and model.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * With suite_id alone, the request asks for metric "reward" and limit 100. The version, agent and
 * model have no default, so leaving them out sets no filter here.
 */
export const GetEvalSuiteLeaderboardRequest = object({
  suite_id: string,
  suite_version: optional(integer),
  metric: withDefault(string, "reward"),
  agent: optional(string),
  model: optional(string),
  limit: withDefault(integer, 100),
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalSuiteLeaderboardRequest extends InputOf<typeof GetEvalSuiteLeaderboardRequest> {}

/** How agents and models rank in a suite for one metric. */
export const llmEvalsGetSuiteLeaderboard = endpoint({
  id: "getEvalSuiteLeaderboard",
  at: "GET /api/v1/llm/evals/suites/{suite_id}/leaderboard",
  request: GetEvalSuiteLeaderboardRequest,
  answers: answer(200, components.EvalSuiteLeaderboard),
});
