import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { ModelCard } from "../models/operations/models.ts";

export const GetModelRequest = object({
  model_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetModelRequest extends InputOf<typeof GetModelRequest> {}

/** One model's card. */
export const llmModelsGet = endpoint({
  id: "getModel",
  at: "GET /api/v1/llm/models/{model_id}",
  request: GetModelRequest,
  answers: answer(200, ModelCard),
});
