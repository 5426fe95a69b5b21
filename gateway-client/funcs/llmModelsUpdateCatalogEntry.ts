import { answer } from "../lib/answers.ts";
import { endpoint, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** Changes a model's definition. */
export const llmModelsUpdateCatalogEntry = endpoint({
  id: "updateModelCatalogEntry",
  at: "PATCH /api/v1/llm/models/catalog",
  request: components.UpdateCatalogModelRequest,
  body: WHOLE_REQUEST,
  answers: answer(200, components.CatalogEntry),
});
