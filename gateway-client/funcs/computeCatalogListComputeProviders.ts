/*
 * Declares the paged call for providers and their health, by handing a request schema and an
 * answer union to endpoint().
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
 * With nothing set, the request still has a limit of 50.
 */
export const ListComputeProvidersRequest = object({
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListComputeProvidersRequest extends InputOf<typeof ListComputeProvidersRequest> {}

/**
 * One union serves both statuses named below, so the type of the result does not tell success from
 * an error envelope.
 */
export const ListComputeProvidersResponse = union(
  components.ComputeProviderHealthList,
  components.ComputeErrorEnvelope,
);
export type ListComputeProvidersResponse = ValueOf<typeof ListComputeProvidersResponse>;

/** One page of the providers with their health. */
export const computeCatalogListComputeProviders = endpoint({
  id: "listComputeProviders",
  at: "GET /api/v1/compute/catalog/providers",
  request: ListComputeProvidersRequest,
  answers: answer([200, "default"], ListComputeProvidersResponse),
});
