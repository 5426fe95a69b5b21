/*
 * Describes the POST call that creates a flag. Success is declared as 201, not 200, and carries
 * the new flag as a `FeatureFlagDetail`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The flag's settings are nested under `FeatureFlagCreateRequest`, which is required; the header
 * entry is not.
 */
export const CreateFeatureFlagRequest = object({
  "X-On-Behalf-Of": optional(string),
  FeatureFlagCreateRequest: components.FeatureFlagCreateRequest,
});
export interface CreateFeatureFlagRequest extends InputOf<typeof CreateFeatureFlagRequest> {}

/** Creates a flag. */
export const flagsCreate = endpoint({
  id: "createFeatureFlag",
  at: "POST /api/v1/flags",
  request: CreateFeatureFlagRequest,
  answers: answer(201, components.FeatureFlagDetail),
  errors: typed([400, 401, 403, 404, 409], errors.FeatureFlagError),
});
