import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const RetrieveFineTuningJobRequest = object({
  fine_tuning_job_id: string,
});
export interface RetrieveFineTuningJobRequest extends InputOf<typeof RetrieveFineTuningJobRequest> {}

/** One fine-tuning job. */
export const llmFineTuningRetrieve = endpoint({
  id: "retrieveFineTuningJob",
  at: "GET /api/v1/llm/fine_tuning/jobs/{fine_tuning_job_id}",
  request: RetrieveFineTuningJobRequest,
  answers: answer(200, components.FineTuningJob),
});
