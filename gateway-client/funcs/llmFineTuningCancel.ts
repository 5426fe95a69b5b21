import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CancelFineTuningJobRequest = object({
  fine_tuning_job_id: string,
});
export interface CancelFineTuningJobRequest extends InputOf<typeof CancelFineTuningJobRequest> {}

/** Cancels a fine-tuning job. */
export const llmFineTuningCancel = endpoint({
  id: "cancelFineTuningJob",
  at: "POST /api/v1/llm/fine_tuning/jobs/{fine_tuning_job_id}/cancel",
  request: CancelFineTuningJobRequest,
  answers: answer(200, components.FineTuningJob),
});
