import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, nullable, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const ListFineTuningCheckpointsRequest = object({
  fine_tuning_job_id: string,
  after: optional(nullable(string)),
  limit: withDefault(integer, 10),
});
export interface ListFineTuningCheckpointsRequest extends InputOf<typeof ListFineTuningCheckpointsRequest> {}

/** One page of a job's checkpoints. */
export const llmFineTuningListCheckpoints = endpoint({
  id: "listFineTuningCheckpoints",
  at: "GET /api/v1/llm/fine_tuning/jobs/{fine_tuning_job_id}/checkpoints",
  request: ListFineTuningCheckpointsRequest,
  answers: answer(200, components.ListCheckpointsResponse),
});
