/*
 * Describes the embedding call, which posts an embeddings request and reads the vectors' response
 * on status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Model input goes inside EmbeddingsRequest; X-On-Behalf-Of stays outside it.
 */
export const EmbedRequest = object({
  "X-On-Behalf-Of": optional(string),
  EmbeddingsRequest: components.EmbeddingsRequest,
});
export interface EmbedRequest extends InputOf<typeof EmbedRequest> {}

/** Computes the embedding of one or several texts. */
export const llmEmbeddingsEmbed = endpoint({
  id: "embed",
  at: "POST /api/v1/llm/embeddings",
  request: EmbedRequest,
  answers: answer(200, components.EmbeddingsResponse),
});
