/*
 * Describes a PUT that addresses one sample by run and index, sends the trajectory, and reads a
 * confirmation from the 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Both `run_id` and `sample_index` fill placeholders in the path and are required. `sample_index`
 * is an integer here, whereas the list of samples takes it as a string.
 */
export const UploadEvalSampleTrajectoryRequest = object({
  run_id: string,
  sample_index: integer,
  task_id: optional(string),
  model: optional(string),
  "X-On-Behalf-Of": optional(string),
  UploadEvalSampleTrajectoryRequest: components.UploadEvalSampleTrajectoryRequest,
});
export interface UploadEvalSampleTrajectoryRequest
  extends InputOf<typeof UploadEvalSampleTrajectoryRequest> {}

/** Stores the steps and logs of one coding agent's trial. */
export const llmEvalsUploadSampleTrajectory = endpoint({
  id: "uploadEvalSampleTrajectory",
  at: "PUT /api/v1/llm/evals/runs/{run_id}/samples/{sample_index}/trajectory",
  request: UploadEvalSampleTrajectoryRequest,
  answers: answer(200, components.EvalSampleTrajectoryUploadedObject),
});
