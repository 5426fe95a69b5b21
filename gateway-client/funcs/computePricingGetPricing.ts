/*
 * Declares the read of the storage price. It uses answerWithHeaders, because the headers of the
 * answer matter to a caller who goes on to change the price.
 */
import { answerWithHeaders } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { PricingWithHeaders } from "../models/operations/compute.ts";

/**
 * An empty object is a valid request.
 */
export const GetPricingRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface GetPricingRequest extends InputOf<typeof GetPricingRequest> {}

/** The price of storage volumes, with the headers that a change needs. */
export const computePricingGetPricing = endpoint({
  id: "getPricing",
  at: "GET /api/v1/compute/pricing",
  request: GetPricingRequest,
  answers: answerWithHeaders([200, "default"], PricingWithHeaders),
});
