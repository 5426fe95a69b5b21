import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const PauseFineTuningJobRequest = object({
  fine_tuning_job_id: string,
});
export interface PauseFineTuningJobRequest extends InputOf<typeof PauseFineTuningJobRequest> {}

/** Pauses a fine-tuning job. */
export const llmFineTuningPause = endpoint({
  id: "pauseFineTuningJob",
  at: "POST /api/v1/llm/fine_tuning/jobs/{fine_tuning_job_id}/pause",
  request: PauseFineTuningJobRequest,
  answers: answer(200, components.FineTuningJob),
});
