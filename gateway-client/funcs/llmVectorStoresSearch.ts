/*
 * Describes the POST call that runs a search in one store and reads the results from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The query belongs in the nested payload, while vector_store_id stays outside it because it fills
 * the path.
 */
export const SearchVectorStoreRequest = object({
  vector_store_id: string,
  "X-On-Behalf-Of": optional(string),
  SearchVectorStoreRequest: components.SearchVectorStoreRequest,
});
export interface SearchVectorStoreRequest extends InputOf<typeof SearchVectorStoreRequest> {}

/** Searches a vector store; the hits come with their text. */
export const llmVectorStoresSearch = endpoint({
  id: "searchVectorStore",
  at: "POST /api/v1/llm/vector_stores/{vector_store_id}/search",
  request: SearchVectorStoreRequest,
  answers: answer(200, components.VectorStoreSearchResults),
});
