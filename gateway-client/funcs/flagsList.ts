/*
 * Describes the GET call that lists flags as a bare array of `FeatureFlagListItem`, a different
 * model from the `FeatureFlagDetail` of a single read.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { boolean, type InputOf, list, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Left out, `include_archived` counts as false, so archived flags must be asked for. `project_id`
 * may be absent but not null.
 */
export const ListFeatureFlagsRequest = object({
  include_archived: withDefault(boolean, false),
  project_id: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListFeatureFlagsRequest extends InputOf<typeof ListFeatureFlagsRequest> {}

/** The flags of a project. */
export const flagsList = endpoint({
  id: "listFeatureFlags",
  at: "GET /api/v1/flags",
  request: ListFeatureFlagsRequest,
  answers: answer(200, list(components.FeatureFlagListItem)),
  errors: typed([400, 401, 403, 404], errors.FeatureFlagError),
});
