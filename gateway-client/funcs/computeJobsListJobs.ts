/*
 * Declares the paged call for jobs, joining an optional state filter and paging fields to a union
 * of page and error.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  type InputOf,
  integer,
  object,
  optional,
  string,
  union,
  type ValueOf,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Unlike the lists below a single job, this one takes no order field.
 */
export const ListJobsRequest = object({
  state: optional(components.ComputeResourceState),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListJobsRequest extends InputOf<typeof ListJobsRequest> {}

/**
 * Check which member came back before reading the jobs.
 */
export const ListJobsResponse = union(components.ComputeJobList, components.ComputeErrorEnvelope);
export type ListJobsResponse = ValueOf<typeof ListJobsResponse>;

/** One page of the jobs. */
export const computeJobsListJobs = endpoint({
  id: "listJobs",
  at: "GET /api/v1/compute/jobs",
  request: ListJobsRequest,
  answers: answer([200, "default"], ListJobsResponse),
});
