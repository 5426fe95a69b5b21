/*
 * Declares the paged call for the events of one service; it differs from the one for jobs in its
 * path, not in its fields or answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EventListAnswer } from "../models/operations/compute.ts";

/**
 * Give id alone and the request becomes limit 50 and order "asc", with no cursor.
 */
export const ListServiceEventsRequest = object({
  id: string,
  cursor: optional(string),
  limit: withDefault(integer, 50),
  order: withDefault(components.ComputeOrder, "asc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListServiceEventsRequest extends InputOf<typeof ListServiceEventsRequest> {}

/** One page of what happened to a service. */
export const computeServicesListServiceEvents = endpoint({
  id: "listServiceEvents",
  at: "GET /api/v1/compute/services/{id}/events",
  request: ListServiceEventsRequest,
  answers: answer([200, "default"], EventListAnswer),
});
