/*
 * Describes the GET call that reads one flag by its key. The 200 body is a `FeatureFlagDetail`,
 * the model that creating, updating and archiving a flag return too.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `key` is required and must match the path slot's name.
 */
export const GetFeatureFlagRequest = object({
  key: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetFeatureFlagRequest extends InputOf<typeof GetFeatureFlagRequest> {}

/** One flag with its state in each environment. */
export const flagsGet = endpoint({
  id: "getFeatureFlag",
  at: "GET /api/v1/flags/{key}",
  request: GetFeatureFlagRequest,
  answers: answer(200, components.FeatureFlagDetail),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
