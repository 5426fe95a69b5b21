import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, nullable, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const ListFineTuningEventsRequest = object({
  fine_tuning_job_id: string,
  after: optional(nullable(string)),
  limit: withDefault(integer, 20),
});
export interface ListFineTuningEventsRequest extends InputOf<typeof ListFineTuningEventsRequest> {}

/** One page of a job's messages and metrics. */
export const llmFineTuningListEvents = endpoint({
  id: "listFineTuningEvents",
  at: "GET /api/v1/llm/fine_tuning/jobs/{fine_tuning_job_id}/events",
  request: ListFineTuningEventsRequest,
  answers: answer(200, components.ListEventsResponse),
});
