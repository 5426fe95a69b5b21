import {
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  number,
  object,
  optional,
  string,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** How an embedding travels. */
export const EncodingFormat = enumeration({ Float: "float", Base64: "base64" });
export type EncodingFormat = ValueOf<typeof EncodingFormat>;

/** One text to embed, or several. */
export const EmbeddingsRequestInput = union(string, list(string));
export type EmbeddingsRequestInput = InputOf<typeof EmbeddingsRequestInput>;

/** Asks for the embeddings of one text or several. */
export const EmbeddingsRequest = object({
  input: EmbeddingsRequestInput,
  model: string,
  dimensions: optional(integer),
  encoding_format: withDefault(EncodingFormat, "float"),
  user: optional(string),
});
export interface EmbeddingsRequest extends InputOf<typeof EmbeddingsRequest> {}

/** An embedding, as numbers or as encoded text. */
export const Embedding = union(list(number), string);
export type Embedding = ValueOf<typeof Embedding>;

/** The embedding of one of the texts; `index` says of which. */
export const Data = object({
  object: withDefault(literal("embedding"), "embedding"),
  embedding: Embedding,
  index: number,
});
export interface Data extends ValueOf<typeof Data> {}

/** The token counts of the request. */
export const EmbeddingsResponseUsage = object({
  prompt_tokens: number,
  total_tokens: number,
});
export interface EmbeddingsResponseUsage extends ValueOf<typeof EmbeddingsResponseUsage> {}

/** The answer: the embeddings, the model and the token usage. */
export const EmbeddingsResponse = object({
  data: list(Data),
  model: string,
  object: withDefault(literal("list"), "list"),
  usage: optional(EmbeddingsResponseUsage),
});
export interface EmbeddingsResponse extends ValueOf<typeof EmbeddingsResponse> {}

/** The limits of one embedding model. */
export const EmbeddingModelLimits = object({
  max_batch_size: number,
  max_input_tokens: number,
  max_input_length: number,
});
export interface EmbeddingModelLimits extends ValueOf<typeof EmbeddingModelLimits> {}

/** One embedding model, its provider and its limits. */
export const EmbeddingModel = object({
  id: string,
  provider: string,
  model: string,
  limits: EmbeddingModelLimits,
});
export interface EmbeddingModel extends ValueOf<typeof EmbeddingModel> {}

/** The list of the embedding models that the gateway offers. */
export const EmbeddingModelListResponse = object({
  object: withDefault(literal("list"), "list"),
  data: list(EmbeddingModel),
});
export interface EmbeddingModelListResponse extends ValueOf<typeof EmbeddingModelListResponse> {}
