/*
 * Describes the read of a run's artifact record, a separate route from the read of the run itself.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The required run_id fills the middle of the path, ahead of the artifacts segment.
 */
export const GetEvalArtifactsRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalArtifactsRequest extends InputOf<typeof GetEvalArtifactsRequest> {}

/** The ids of the files that a run produced. */
export const llmEvalsGetArtifacts = endpoint({
  id: "getEvalArtifacts",
  at: "GET /api/v1/llm/evals/runs/{run_id}/artifacts",
  request: GetEvalArtifactsRequest,
  answers: answer(200, components.EvalArtifactsObject),
});
