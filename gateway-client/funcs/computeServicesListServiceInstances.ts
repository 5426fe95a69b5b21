/*
 * Declares the paged call for the instances of one service, with the same answer schema as the
 * instances of a job.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { boolean, type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { InstanceListAnswer } from "../models/operations/compute.ts";

/**
 * It has one field more than the request for jobs: history, which is false unless the caller sets
 * it. The state filter has no default, so it stays unset.
 */
export const ListServiceInstancesRequest = object({
  id: string,
  state: optional(components.ComputeInstanceState),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  order: withDefault(components.ComputeOrder, "asc"),
  history: withDefault(boolean, false),
  "X-On-Behalf-Of": optional(string),
});
export interface ListServiceInstancesRequest extends InputOf<typeof ListServiceInstancesRequest> {}

/** One page of the machines that a service runs on. */
export const computeServicesListServiceInstances = endpoint({
  id: "listServiceInstances",
  at: "GET /api/v1/compute/services/{id}/instances",
  request: ListServiceInstancesRequest,
  answers: answer([200, "default"], InstanceListAnswer),
});
