import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** The organisation's catalogue of models. */
export const llmModelsListCatalog = endpoint({
  id: "listModelCatalog",
  at: "GET /api/v1/llm/models/catalog",
  answers: answer(200, components.CatalogListResponse),
});
