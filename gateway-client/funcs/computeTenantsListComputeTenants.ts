/*
 * Declares the paged call for tenants, with an optional filter on whether they are enabled and a
 * union of page and error as its answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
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
 * The filter enabled has three cases: true, false and left out. Leaving it out is not the same as
 * false, since no default is set.
 */
export const ListComputeTenantsRequest = object({
  enabled: optional(boolean),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListComputeTenantsRequest extends InputOf<typeof ListComputeTenantsRequest> {}

export const ListComputeTenantsResponse = union(
  components.ComputeTenantList,
  components.ComputeErrorEnvelope,
);
export type ListComputeTenantsResponse = ValueOf<typeof ListComputeTenantsResponse>;

/** One page of the organisations that may compute. */
export const computeTenantsListComputeTenants = endpoint({
  id: "listComputeTenants",
  at: "GET /api/v1/compute/tenants",
  request: ListComputeTenantsRequest,
  answers: answer([200, "default"], ListComputeTenantsResponse),
});
