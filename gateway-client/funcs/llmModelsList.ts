import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, literal, object, optional, string, type ValueOf } from "../lib/schema.ts";
import { ModelCard } from "../models/operations/models.ts";

export const ListModelsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListModelsRequest extends InputOf<typeof ListModelsRequest> {}

export const ListModelsResponseBody = object({
  object: literal("list"),
  data: list(ModelCard),
});
export interface ListModelsResponseBody extends ValueOf<typeof ListModelsResponseBody> {}

/** The cards of the models that the caller may use. */
export const llmModelsList = endpoint({
  id: "listModels",
  at: "GET /api/v1/llm/models",
  request: ListModelsRequest,
  answers: answer(200, ListModelsResponseBody),
});
