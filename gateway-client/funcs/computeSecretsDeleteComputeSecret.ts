/*
 * Declares the deletion of a secret, with a separate answer for each outcome instead of one shared
 * schema.
 */
import { answer, noContent } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * A 204 has no body, and the envelope for "default" is optional, so a failure may come without
 * details.
 */
export const DeleteComputeSecretRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteComputeSecretRequest extends InputOf<typeof DeleteComputeSecretRequest> {}

/** Deletes a secret. */
export const computeSecretsDeleteComputeSecret = endpoint({
  id: "deleteComputeSecret",
  at: "DELETE /api/v1/compute/secrets/{id}",
  request: DeleteComputeSecretRequest,
  answers: [noContent(204), answer("default", optional(components.ComputeErrorEnvelope))],
});
