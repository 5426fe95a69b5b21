import { answer } from "../lib/answers.ts";
import { endpoint, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** Starts a fine-tuning job. */
export const llmFineTuningCreate = endpoint({
  id: "createFineTuningJob",
  at: "POST /api/v1/llm/fine_tuning/jobs",
  request: components.CreateFineTuningJobRequest,
  body: WHOLE_REQUEST,
  answers: answer(200, components.FineTuningJob),
});
