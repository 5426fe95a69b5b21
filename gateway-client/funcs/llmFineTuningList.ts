import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, nullable, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const ListFineTuningJobsRequest = object({
  after: optional(nullable(string)),
  limit: withDefault(integer, 20),
});
export interface ListFineTuningJobsRequest extends InputOf<typeof ListFineTuningJobsRequest> {}

/** One page of the fine-tuning jobs. */
export const llmFineTuningList = endpoint({
  id: "listFineTuningJobs",
  at: "GET /api/v1/llm/fine_tuning/jobs",
  request: ListFineTuningJobsRequest,
  answers: answer(200, components.ListFineTuningJobsResponse),
});
