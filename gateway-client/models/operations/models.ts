/*
 * Describes one entry in a list of models, which is also the answer for a single model. The small
 * schemas come first because `ModelCard` takes them as arguments when the module loads.
 */
import {
  boolean,
  date,
  enumeration,
  integer,
  list,
  literal,
  nullable,
  object,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

export const ModelType = enumeration({
  Llm: "llm",
  Embeddings: "embeddings",
  Images: "images",
  SpeechToText: "speech_to_text",
  TextToSpeech: "text_to_speech",
});
export type ModelType = ValueOf<typeof ModelType>;
export { ModelType as ListModelsModelType };

export const Capabilities = object({
  supports_temperature: boolean,
  supports_top_p: boolean,
});
export interface Capabilities extends ValueOf<typeof Capabilities> {}
export { Capabilities as ListModelsCapabilities };

/**
 * The counts and the date are nullable but not optional: the field has to be there, though its
 * value may be null, so callers must handle null before using it. The literal pins `object` to
 * "model".
 */
export const ModelCard = object({
  id: string,
  object: literal("model"),
  created: integer,
  owned_by: string,
  model_type: ModelType,
  input_modalities: list(string),
  output_modalities: list(string),
  parameter_count: nullable(integer),
  active_parameter_count: nullable(integer),
  release_date: nullable(date),
  capabilities: Capabilities,
});
export interface ModelCard extends ValueOf<typeof ModelCard> {}
export { ModelCard as GetModelResponseBody, ModelCard as ListModelsData };
