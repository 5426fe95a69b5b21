/*
 * Declares the paged report of compute usage, narrowed by a time range and a type of resource.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  dateTime,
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
 * The same union covers 200 and "default", so check for the error envelope first.
 */
export const GetComputeUsageResponse = union(components.ComputeUsage, components.ComputeErrorEnvelope);
export type GetComputeUsageResponse = ValueOf<typeof GetComputeUsageResponse>;

/**
 * Both ends of the range are optional and independent: this schema sets no default for them and
 * does not check that from comes before to.
 */
export const GetComputeUsageRequest = object({
  from: optional(dateTime),
  to: optional(dateTime),
  resource_type: optional(components.ComputeUsageResourceType),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface GetComputeUsageRequest extends InputOf<typeof GetComputeUsageRequest> {}

/** One page of what compute resources were used and cost. */
export const computeUsageGetComputeUsage = endpoint({
  id: "getComputeUsage",
  at: "GET /api/v1/compute/usage",
  request: GetComputeUsageRequest,
  answers: answer([200, "default"], GetComputeUsageResponse),
});
