/*
 * Declares the call that fetches a page of accelerators. The request schema, the answer union and
 * the route are plain values that endpoint() ties together as the module loads.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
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
 * Pairs a name for code with the string for the wire, as Nvidia with "nvidia".
 */
export const Vendor = enumeration({ Nvidia: "nvidia", Amd: "amd" });
export type Vendor = InputOf<typeof Vendor>;

/**
 * A request without limit takes 50, and the other fields may be left out.
 */
export const ListAcceleratorsRequest = object({
  vendor: optional(Vendor),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListAcceleratorsRequest extends InputOf<typeof ListAcceleratorsRequest> {}

/**
 * A caller must tell the list from the error envelope before reading it.
 */
export const ListAcceleratorsResponse = union(
  components.ComputeAcceleratorList,
  components.ComputeErrorEnvelope,
);
export type ListAcceleratorsResponse = ValueOf<typeof ListAcceleratorsResponse>;

/** One page of the kinds of accelerator. */
export const computeCatalogListAccelerators = endpoint({
  id: "listAccelerators",
  at: "GET /api/v1/compute/catalog/accelerators",
  request: ListAcceleratorsRequest,
  answers: answer([200, "default"], ListAcceleratorsResponse),
});
