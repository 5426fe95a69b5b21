/*
 * Declares the paged call for the instances of one job, with the answer schema that the matching
 * call for services uses too.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { InstanceListAnswer } from "../models/operations/compute.ts";

/**
 * The state filter has no default, so leaving it out sends no filter, while limit and order fall
 * back to 50 and "asc".
 */
export const ListJobInstancesRequest = object({
  id: string,
  state: optional(components.ComputeInstanceState),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  order: withDefault(components.ComputeOrder, "asc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListJobInstancesRequest extends InputOf<typeof ListJobInstancesRequest> {}

/** One page of the machines that a job ran on. */
export const computeJobsListJobInstances = endpoint({
  id: "listJobInstances",
  at: "GET /api/v1/compute/jobs/{id}/instances",
  request: ListJobInstancesRequest,
  answers: answer([200, "default"], InstanceListAnswer),
});
