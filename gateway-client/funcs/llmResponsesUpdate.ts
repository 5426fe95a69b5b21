/*
 * Declares the POST call that changes a stored response and answers with its ResponseObject.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The path is the same as for reading and deleting a response, so the HTTP method is what sets
 * these calls apart.
 */
export const UpdateResponseRequest = object({
  response_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateResponseRequest: components.UpdateResponseRequest,
});
export interface UpdateResponseRequest extends InputOf<typeof UpdateResponseRequest> {}

/** Replaces a response's metadata. */
export const llmResponsesUpdate = endpoint({
  id: "updateResponse",
  at: "POST /api/v1/llm/responses/{response_id}",
  request: UpdateResponseRequest,
  answers: answer(200, components.ResponseObject),
});
