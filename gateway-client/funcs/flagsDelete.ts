/*
 * Describes the DELETE call that removes a flag by its key. Success is a 204 without a body, hence
 * `noContent` and no import of the component models.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `key` must keep the name used in the path.
 */
export const DeleteFeatureFlagRequest = object({
  key: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteFeatureFlagRequest extends InputOf<typeof DeleteFeatureFlagRequest> {}

/** Deletes a flag for good. */
export const flagsDelete = endpoint({
  id: "deleteFeatureFlag",
  at: "DELETE /api/v1/flags/{key}",
  request: DeleteFeatureFlagRequest,
  answers: noContent(204),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
