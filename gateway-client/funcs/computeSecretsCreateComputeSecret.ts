/*
 * Declares the call that stores a secret, pairing a body schema with the answer schema that the
 * read of one secret also uses.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SecretAnswer } from "../models/operations/compute.ts";

/**
 * The body sits under ComputeSecretCreate and is required. This request has no Idempotency-Key
 * field, unlike the one that creates a job.
 */
export const CreateComputeSecretRequest = object({
  "X-On-Behalf-Of": optional(string),
  ComputeSecretCreate: components.ComputeSecretCreate,
});
export interface CreateComputeSecretRequest extends InputOf<typeof CreateComputeSecretRequest> {}

/** Stores a named set of values for the containers of jobs and services. */
export const computeSecretsCreateComputeSecret = endpoint({
  id: "createComputeSecret",
  at: "POST /api/v1/compute/secrets",
  request: CreateComputeSecretRequest,
  answers: answer([201, "default"], SecretAnswer),
});
