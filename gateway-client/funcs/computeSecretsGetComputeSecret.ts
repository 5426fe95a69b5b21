/*
 * Declares the lookup of one secret by its id, with the answer schema that creating a secret
 * returns too.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { SecretAnswer } from "../models/operations/compute.ts";

/**
 * The id must be given, and its name has to stay equal to the {id} slot in the path.
 */
export const GetComputeSecretRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetComputeSecretRequest extends InputOf<typeof GetComputeSecretRequest> {}

/** One secret, by the names of its values only. */
export const computeSecretsGetComputeSecret = endpoint({
  id: "getComputeSecret",
  at: "GET /api/v1/compute/secrets/{id}",
  request: GetComputeSecretRequest,
  answers: answer([200, "default"], SecretAnswer),
});
