import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeleteOrgAutoModelRequest = object({
  endpoint: components.AutoEndpoint,
});
export interface DeleteOrgAutoModelRequest extends InputOf<typeof DeleteOrgAutoModelRequest> {}

/** Removes the automatic choice of a model for one kind of request. */
export const llmModelsDeleteOrgAutoModel = endpoint({
  id: "deleteOrgAutoModel",
  at: "DELETE /api/v1/llm/models/auto/{endpoint}",
  request: DeleteOrgAutoModelRequest,
  answers: answer(200, components.DeleteOrgAutoModelResponse),
});
