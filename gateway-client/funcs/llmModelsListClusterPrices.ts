/*
 * Declares the GET call that reads cluster-wide prices, with a ListModelPricesResponse whether or
 * not a model is named.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Leaving out model asks for the default prices; naming one asks for its history.
 */
export const ListClusterPricesRequest = object({
  model: optional(string),
});
export interface ListClusterPricesRequest extends InputOf<typeof ListClusterPricesRequest> {}

/** The cluster's default prices, or the history of one of them. */
export const llmModelsListClusterPrices = endpoint({
  id: "listClusterPrices",
  at: "GET /api/v1/llm/models/pricing",
  request: ListClusterPricesRequest,
  answers: answer(200, components.ListModelPricesResponse),
});
