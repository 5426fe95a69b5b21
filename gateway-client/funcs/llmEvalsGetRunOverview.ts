/*
 * Describes the read of a run's overview, a summary for a metric that the caller can choose.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Leaving out metric asks for "reward"; the schema accepts any string, so it does not check metric
 * names.
 */
export const GetEvalRunOverviewRequest = object({
  run_id: string,
  metric: withDefault(string, "reward"),
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalRunOverviewRequest extends InputOf<typeof GetEvalRunOverviewRequest> {}

/** The figures of a run for one metric. */
export const llmEvalsGetRunOverview = endpoint({
  id: "getEvalRunOverview",
  at: "GET /api/v1/llm/evals/runs/{run_id}/overview",
  request: GetEvalRunOverviewRequest,
  answers: answer(200, components.EvalRunOverview),
});
