/*
 * Declares the paged call for the events of one job; its answer schema is shared with the events
 * of services.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EventListAnswer } from "../models/operations/compute.ts";

/**
 * Just id is required. A request of id alone becomes limit 50 and order "asc", so a caller who
 * wants another order must say so.
 */
export const ListJobEventsRequest = object({
  id: string,
  cursor: optional(string),
  limit: withDefault(integer, 50),
  order: withDefault(components.ComputeOrder, "asc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListJobEventsRequest extends InputOf<typeof ListJobEventsRequest> {}

/** One page of what happened to a job. */
export const computeJobsListJobEvents = endpoint({
  id: "listJobEvents",
  at: "GET /api/v1/compute/jobs/{id}/events",
  request: ListJobEventsRequest,
  answers: answer([200, "default"], EventListAnswer),
});
