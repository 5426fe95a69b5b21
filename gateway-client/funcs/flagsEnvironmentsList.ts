/*
 * Describes the GET call that lists the flag environments. The 200 body is a bare array of
 * `FeatureFlagEnvironment`, built with `list`, rather than a page object with a cursor.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * No project entry exists in this schema; its single header entry may be omitted.
 */
export const ListFeatureFlagEnvironmentsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListFeatureFlagEnvironmentsRequest
  extends InputOf<typeof ListFeatureFlagEnvironmentsRequest> {}

/** The environments of a project. */
export const flagsEnvironmentsList = endpoint({
  id: "listFeatureFlagEnvironments",
  at: "GET /api/v1/flags/environments",
  request: ListFeatureFlagEnvironmentsRequest,
  answers: answer(200, list(components.FeatureFlagEnvironment)),
  errors: typed([401, 403], errors.FeatureFlagError),
});
