/*
 * Declares the POST call that prices compute work. It has no errors map: one answer covers both
 * 200 and "default", and both are read with the same union.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, union, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * A result can be the error envelope as well as a quote, so callers must check which one they
 * hold.
 */
export const CreateComputeQuoteResponse = union(components.ComputeQuote, components.ComputeErrorEnvelope);
export type CreateComputeQuoteResponse = ValueOf<typeof CreateComputeQuoteResponse>;

/**
 * The body key here is ComputeQuoteRequest, not RequestBody.
 */
export const CreateComputeQuoteRequest = object({
  "X-On-Behalf-Of": optional(string),
  ComputeQuoteRequest: components.ComputeQuoteRequest,
});
export interface CreateComputeQuoteRequest extends InputOf<typeof CreateComputeQuoteRequest> {}

/** What a job or service would cost, by provider, without starting it. */
export const computeCatalogCreateComputeQuote = endpoint({
  id: "createComputeQuote",
  at: "POST /api/v1/compute/catalog/quotes",
  request: CreateComputeQuoteRequest,
  answers: answer([200, "default"], CreateComputeQuoteResponse),
});
