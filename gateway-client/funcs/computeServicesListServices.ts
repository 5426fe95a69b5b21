/*
 * Declares the paged call for services, with the same request fields as the list of jobs but its
 * own answer union.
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
 * The state filter comes from the same schema as the one for jobs, so a change to that schema
 * affects both lists.
 */
export const ListServicesRequest = object({
  state: optional(components.ComputeResourceState),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListServicesRequest extends InputOf<typeof ListServicesRequest> {}

/**
 * Narrow this to the list before reading services from it.
 */
export const ListServicesResponse = union(components.ComputeServiceList, components.ComputeErrorEnvelope);
export type ListServicesResponse = ValueOf<typeof ListServicesResponse>;

/** One page of the services. */
export const computeServicesListServices = endpoint({
  id: "listServices",
  at: "GET /api/v1/compute/services",
  request: ListServicesRequest,
  answers: answer([200, "default"], ListServicesResponse),
});
