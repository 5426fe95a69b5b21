/*
 * Describes the read of the embedding model list, which takes no paging or filter fields.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The sole field is optional, so an empty object is a valid request.
 */
export const ListEmbeddingModelsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListEmbeddingModelsRequest extends InputOf<typeof ListEmbeddingModelsRequest> {}

/** The embedding models with their limits. */
export const llmEmbeddingsListModels = endpoint({
  id: "listEmbeddingModels",
  at: "GET /api/v1/llm/embeddings/models",
  request: ListEmbeddingModelsRequest,
  answers: answer(200, components.EmbeddingModelListResponse),
});
