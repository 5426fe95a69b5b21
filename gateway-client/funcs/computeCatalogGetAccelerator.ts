/*
 * Declares the GET call that looks up one accelerator in the compute catalog. Status 200 and
 * "default" share one answer schema, with no errors map beside it.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, union, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * An error envelope can come back as an ordinary result, so check the shape before reading
 * accelerator fields.
 */
export const GetAcceleratorResponse = union(components.ComputeAccelerator, components.ComputeErrorEnvelope);
export type GetAcceleratorResponse = ValueOf<typeof GetAcceleratorResponse>;

/**
 * The name is required, as it fills the last path segment.
 */
export const GetAcceleratorRequest = object({
  name: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetAcceleratorRequest extends InputOf<typeof GetAcceleratorRequest> {}

/** One kind of accelerator, by its name. */
export const computeCatalogGetAccelerator = endpoint({
  id: "getAccelerator",
  at: "GET /api/v1/compute/catalog/accelerators/{name}",
  request: GetAcceleratorRequest,
  answers: answer([200, "default"], GetAcceleratorResponse),
});
