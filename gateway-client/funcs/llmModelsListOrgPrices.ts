/*
 * Declares the GET call that reads one organisation's prices, with the same
 * ListModelPricesResponse as the cluster-wide call.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * org_id is required because the path contains it; model is optional and narrows the request to
 * one model's history.
 */
export const ListOrgPricesRequest = object({
  org_id: string,
  model: optional(string),
});
export interface ListOrgPricesRequest extends InputOf<typeof ListOrgPricesRequest> {}

/** An organisation's prices, or the history of one of them. */
export const llmModelsListOrgPrices = endpoint({
  id: "listOrgPrices",
  at: "GET /api/v1/llm/models/pricing/org/{org_id}",
  request: ListOrgPricesRequest,
  answers: answer(200, components.ListModelPricesResponse),
});
