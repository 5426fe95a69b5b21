/*
 * Describes the GET call that reads one project for flags. A 200 is read as a
 * `FeatureFlagProject`, while 401, 403 and 404 are typed as `FeatureFlagError`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The entry is called `project`, as in the path, not `project_id` as in the flag listing.
 */
export const GetFeatureFlagProjectRequest = object({
  project: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetFeatureFlagProjectRequest extends InputOf<typeof GetFeatureFlagProjectRequest> {}

/** One project for flags. */
export const flagsProjectsGet = endpoint({
  id: "getFeatureFlagProject",
  at: "GET /api/v1/flags/-/projects/{project}",
  request: GetFeatureFlagProjectRequest,
  answers: answer(200, components.FeatureFlagProject),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
