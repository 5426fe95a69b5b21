import { answer } from "../lib/answers.ts";
import { endpoint, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** Defines a model that the organisation brings itself. */
export const llmModelsAddCatalogEntry = endpoint({
  id: "addModelCatalogEntry",
  at: "POST /api/v1/llm/models/catalog",
  request: components.AddCatalogModelRequest,
  body: WHOLE_REQUEST,
  answers: answer(200, components.CatalogEntry),
});
