/*
 * Declares the search over compute offers. The filters and paging fields form one request schema,
 * and endpoint() joins it to the route and to a union of page and error.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  enumeration,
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
 * The wire strings are lower case with underscores, so InfinityFabric is paired with
 * "infinity_fabric".
 */
export const Interconnect = enumeration({
  Pcie: "pcie",
  Nvlink: "nvlink",
  InfinityFabric: "infinity_fabric",
});
export type Interconnect = InputOf<typeof Interconnect>;

/**
 * The filters are optional and have no default here, so an empty request is valid and carries just
 * the limit of 50.
 */
export const ListComputeOffersRequest = object({
  accelerator: optional(string),
  gpu_count: optional(integer),
  interconnect: optional(Interconnect),
  provider: optional(string),
  region: optional(string),
  available: optional(boolean),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListComputeOffersRequest extends InputOf<typeof ListComputeOffersRequest> {}

/**
 * Used for 200 and for "default", so an error arrives as a value of this union.
 */
export const ListComputeOffersResponse = union(components.ComputeOfferList, components.ComputeErrorEnvelope);
export type ListComputeOffersResponse = ValueOf<typeof ListComputeOffersResponse>;

/** One page of what the providers offer, by accelerator, region and price. */
export const computeCatalogListComputeOffers = endpoint({
  id: "listComputeOffers",
  at: "GET /api/v1/compute/catalog/offers",
  request: ListComputeOffersRequest,
  answers: answer([200, "default"], ListComputeOffersResponse),
});
