/*
 * Describes the POST call that creates a project for flags and returns it as a
 * `FeatureFlagProject` on 201. The `-` in the path is a literal segment, not a slot to fill.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The project's data is nested under the component's key and cannot be left out.
 */
export const CreateFeatureFlagProjectRequest = object({
  "X-On-Behalf-Of": optional(string),
  FeatureFlagProjectCreateRequest: components.FeatureFlagProjectCreateRequest,
});
export interface CreateFeatureFlagProjectRequest extends InputOf<typeof CreateFeatureFlagProjectRequest> {}

/** Creates a project for flags. */
export const flagsProjectsCreate = endpoint({
  id: "createFeatureFlagProject",
  at: "POST /api/v1/flags/-/projects",
  request: CreateFeatureFlagProjectRequest,
  answers: answer(201, components.FeatureFlagProject),
  errors: typed([400, 401, 403, 409], errors.FeatureFlagError),
});
