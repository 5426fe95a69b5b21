/*
 * Declares the GET call that looks up access from the model's side: one model_id goes in, and a
 * ReverseAccessListResponse comes back with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The path has no placeholder for model_id, yet the field is required.
 */
export const ListModelCatalogAccessRequest = object({
  model_id: string,
});
export interface ListModelCatalogAccessRequest extends InputOf<typeof ListModelCatalogAccessRequest> {}

/** The organisations that hold one of the cluster's models. */
export const llmModelsListCatalogModelAccess = endpoint({
  id: "listModelCatalogAccess",
  at: "GET /api/v1/llm/models/catalog/access",
  request: ListModelCatalogAccessRequest,
  answers: answer(200, components.ReverseAccessListResponse),
});
