/*
 * Declares the paged call for the logs of one service, with the answer schema that the logs of a
 * job use.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { LogListAnswer } from "../models/operations/compute.ts";

/**
 * Without source the request names no origin for the lines. Order falls back to "asc" and limit to
 * 50, so a short request is still complete.
 */
export const ListServiceLogsRequest = object({
  id: string,
  source: optional(components.ComputeLogSource),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  order: withDefault(components.ComputeOrder, "asc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListServiceLogsRequest extends InputOf<typeof ListServiceLogsRequest> {}

/** One page of a service's log lines. */
export const computeServicesListServiceLogs = endpoint({
  id: "listServiceLogs",
  at: "GET /api/v1/compute/services/{id}/logs",
  request: ListServiceLogsRequest,
  answers: answer([200, "default"], LogListAnswer),
});
