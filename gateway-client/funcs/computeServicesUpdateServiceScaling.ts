/*
 * Declares the change of a service's scaling rule. The answer is wrapped with its headers, so the
 * service has to be read from Result.
 */
import { answerWithHeaders, headers } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { ServiceAnswer } from "../models/operations/compute.ts";

/**
 * If-Match may be left out here, though the change of pricing requires it; without it the request
 * sets no condition on the version.
 */
export const UpdateServiceScalingRequest = object({
  id: string,
  "Idempotency-Key": string,
  "If-Match": optional(string),
  "X-On-Behalf-Of": optional(string),
  ComputeScalingInput: components.ComputeScalingInput,
});
export interface UpdateServiceScalingRequest extends InputOf<typeof UpdateServiceScalingRequest> {}

/**
 * The success status is 202, which in HTTP means accepted but perhaps not yet carried out.
 */
export const UpdateServiceScalingResponse = object({
  Headers: headers,
  Result: ServiceAnswer,
});
export interface UpdateServiceScalingResponse extends ValueOf<typeof UpdateServiceScalingResponse> {}

/** Replaces the rule by which a service scales. */
export const computeServicesUpdateServiceScaling = endpoint({
  id: "updateServiceScaling",
  at: "PATCH /api/v1/compute/services/{id}/scaling",
  request: UpdateServiceScalingRequest,
  answers: answerWithHeaders([202, "default"], UpdateServiceScalingResponse),
});
