/*
 * Declares the GET call that reads the prices in force for a caller, answered by an
 * EffectivePricesResponse with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The single field is optional, so an empty object is a valid request. Its hyphens are why the key
 * is quoted.
 */
export const ListEffectivePricesRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListEffectivePricesRequest extends InputOf<typeof ListEffectivePricesRequest> {}

/** The prices that apply to the caller, and where they come from. */
export const llmModelsListEffectivePrices = endpoint({
  id: "listEffectivePrices",
  at: "GET /api/v1/llm/models/pricing/effective",
  request: ListEffectivePricesRequest,
  answers: answer(200, components.EffectivePricesResponse),
});
