/*
 * Declares the paged call for the logs of one job, with an answer schema shared with the logs of
 * services.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { LogListAnswer } from "../models/operations/compute.ts";

/**
 * Leaving out source sets no filter on where the lines come from; limit and order still fall back
 * to 50 and "asc".
 */
export const ListJobLogsRequest = object({
  id: string,
  source: optional(components.ComputeLogSource),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  order: withDefault(components.ComputeOrder, "asc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListJobLogsRequest extends InputOf<typeof ListJobLogsRequest> {}

/** One page of a job's log lines. */
export const computeJobsListJobLogs = endpoint({
  id: "listJobLogs",
  at: "GET /api/v1/compute/jobs/{id}/logs",
  request: ListJobLogsRequest,
  answers: answer([200, "default"], LogListAnswer),
});
