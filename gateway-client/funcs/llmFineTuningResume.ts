import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const ResumeFineTuningJobRequest = object({
  fine_tuning_job_id: string,
});
export interface ResumeFineTuningJobRequest extends InputOf<typeof ResumeFineTuningJobRequest> {}

/** Resumes a paused fine-tuning job. */
export const llmFineTuningResume = endpoint({
  id: "resumeFineTuningJob",
  at: "POST /api/v1/llm/fine_tuning/jobs/{fine_tuning_job_id}/resume",
  request: ResumeFineTuningJobRequest,
  answers: answer(200, components.FineTuningJob),
});
