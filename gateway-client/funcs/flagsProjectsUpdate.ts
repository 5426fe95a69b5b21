/*
 * Describes the PATCH call that changes a project for flags and returns it as a
 * `FeatureFlagProject` on 200. It shares its path with the read and delete calls, so the HTTP
 * method tells them apart.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `project` selects the target; the new values go under `FeatureFlagProjectUpdateRequest`.
 */
export const UpdateFeatureFlagProjectRequest = object({
  project: string,
  "X-On-Behalf-Of": optional(string),
  FeatureFlagProjectUpdateRequest: components.FeatureFlagProjectUpdateRequest,
});
export interface UpdateFeatureFlagProjectRequest extends InputOf<typeof UpdateFeatureFlagProjectRequest> {}

/** Renames a project for flags. */
export const flagsProjectsUpdate = endpoint({
  id: "updateFeatureFlagProject",
  at: "PATCH /api/v1/flags/-/projects/{project}",
  request: UpdateFeatureFlagProjectRequest,
  answers: answer(200, components.FeatureFlagProject),
  errors: typed([400, 401, 403, 404], errors.FeatureFlagError),
});
