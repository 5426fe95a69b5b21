/*
 * Describes the GET call that reads the events of one generation. The id picks the generation
 * through the path, a 200 is read as an `EventList`, and a 422 is typed as `HTTPValidationError`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The request has no limit or cursor entry, unlike the one for a generation's logs.
 */
export const GetEventsApiV1DatasetsGenerationsGenerationIdEventsGetRequest = object({
  generation_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetEventsApiV1DatasetsGenerationsGenerationIdEventsGetRequest
  extends InputOf<typeof GetEventsApiV1DatasetsGenerationsGenerationIdEventsGetRequest> {}

/** One page of what happened in a generation. */
export const datasetsGetGenerationEvents = endpoint({
  id: "get_events_api_v1_datasets_generations__generation_id__events_get",
  at: "GET /api/v1/datasets/generations/{generation_id}/events",
  request: GetEventsApiV1DatasetsGenerationsGenerationIdEventsGetRequest,
  answers: answer(200, components.EventList),
  errors: typed([422], errors.HTTPValidationError),
});
