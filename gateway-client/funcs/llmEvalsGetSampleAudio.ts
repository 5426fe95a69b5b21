/*
 * Describes the read of the audio that belongs to one sample of an evaluation run.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The path is built from run_id and sample_index; model and task_id are optional and have no
 * placeholder in it.
 */
export const GetEvalSampleAudioRequest = object({
  run_id: string,
  sample_index: integer,
  model: optional(string),
  task_id: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalSampleAudioRequest extends InputOf<typeof GetEvalSampleAudioRequest> {}

/** The audio of one sample of a transcription task. */
export const llmEvalsGetSampleAudio = endpoint({
  id: "getEvalSampleAudio",
  at: "GET /api/v1/llm/evals/runs/{run_id}/samples/{sample_index}/audio",
  request: GetEvalSampleAudioRequest,
  answers: answer(200, components.EvalSampleAudioObject),
});
