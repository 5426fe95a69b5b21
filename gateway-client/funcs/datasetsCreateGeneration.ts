/*
 * Declares the call that starts a generation. The success answer is listed for 201 alone, and a
 * 422 is mapped to a validation error apart from the answers.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The key and the CreateGeneration body are required, so just X-On-Behalf-Of may be left out.
 */
export const CreateGenerationApiV1DatasetsGenerationsPostRequest = object({
  "Idempotency-Key": string,
  "X-On-Behalf-Of": optional(string),
  CreateGeneration: components.CreateGeneration,
});
export interface CreateGenerationApiV1DatasetsGenerationsPostRequest
  extends InputOf<typeof CreateGenerationApiV1DatasetsGenerationsPostRequest> {}

/** Starts a generator, which writes a dataset into a repository. */
export const datasetsCreateGeneration = endpoint({
  id: "create_generation_api_v1_datasets_generations_post",
  at: "POST /api/v1/datasets/generations",
  request: CreateGenerationApiV1DatasetsGenerationsPostRequest,
  answers: answer(201, components.GenerationCreated),
  errors: typed([422], errors.HTTPValidationError),
});
