import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CheckModelCatalogHealthRequest = object({
  id: string,
});
export interface CheckModelCatalogHealthRequest extends InputOf<typeof CheckModelCatalogHealthRequest> {}

/** Checks now whether a catalogue model answers. */
export const llmModelsCheckCatalogHealth = endpoint({
  id: "checkModelCatalogHealth",
  at: "POST /api/v1/llm/models/catalog/health",
  request: CheckModelCatalogHealthRequest,
  answers: answer(200, components.CatalogHealthResponse),
});
