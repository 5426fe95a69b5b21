import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeleteModelCatalogEntryRequest = object({
  id: string,
});
export interface DeleteModelCatalogEntryRequest extends InputOf<typeof DeleteModelCatalogEntryRequest> {}

/** Withdraws a model's definition. */
export const llmModelsDeleteCatalogEntry = endpoint({
  id: "deleteModelCatalogEntry",
  at: "DELETE /api/v1/llm/models/catalog",
  request: DeleteModelCatalogEntryRequest,
  answers: answer(200, components.DeleteCatalogModelResponse),
});
