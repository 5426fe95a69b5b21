/*
 * Declares the change of the storage price, answering with the same schema as the read, headers
 * included.
 */
import { answerWithHeaders } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { PricingWithHeaders } from "../models/operations/compute.ts";

/**
 * If-Match is required here. In HTTP it makes a change conditional on the version the caller last
 * saw, so read the price first.
 */
export const PutPricingRequest = object({
  "Idempotency-Key": string,
  "If-Match": string,
  "X-On-Behalf-Of": optional(string),
  ComputePricingUpdate: components.ComputePricingUpdate,
});
export interface PutPricingRequest extends InputOf<typeof PutPricingRequest> {}

/** Sets the price of storage volumes, as a new version. */
export const computePricingPutPricing = endpoint({
  id: "putPricing",
  at: "PUT /api/v1/compute/pricing",
  request: PutPricingRequest,
  answers: answerWithHeaders([200, "default"], PricingWithHeaders),
});
