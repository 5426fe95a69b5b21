/*
 * Describes the DELETE call that removes a project for flags, with a bodiless 204 on success. It
 * types 409 as well, which the delete calls for flags and environments do not.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `project` fills the path slot of that name.
 */
export const DeleteFeatureFlagProjectRequest = object({
  project: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteFeatureFlagProjectRequest extends InputOf<typeof DeleteFeatureFlagProjectRequest> {}

/** Deletes a project for flags. */
export const flagsProjectsDelete = endpoint({
  id: "deleteFeatureFlagProject",
  at: "DELETE /api/v1/flags/-/projects/{project}",
  request: DeleteFeatureFlagProjectRequest,
  answers: noContent(204),
  errors: typed([401, 403, 404, 409], errors.FeatureFlagError),
});
