import { llmEmbeddingsEmbed } from "../funcs/llmEmbeddingsEmbed.ts";
import { llmEmbeddingsListModels } from "../funcs/llmEmbeddingsListModels.ts";
import { group } from "../lib/group.ts";

/** Embeddings of texts. */
export class Embeddings extends group({
  listModels: llmEmbeddingsListModels,
  embed: llmEmbeddingsEmbed,
}) {}
