/*
 * Describes the POST call that undoes the archiving of a flag. It mirrors the archive call: the
 * same request shape, the same typed errors and a `FeatureFlagDetail` on 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * As with archiving, the key is enough and no body is taken.
 */
export const UnarchiveFeatureFlagRequest = object({
  key: string,
  "X-On-Behalf-Of": optional(string),
});
export interface UnarchiveFeatureFlagRequest extends InputOf<typeof UnarchiveFeatureFlagRequest> {}

/** Brings an archived flag back. */
export const flagsUnarchive = endpoint({
  id: "unarchiveFeatureFlag",
  at: "POST /api/v1/flags/{key}/unarchive",
  request: UnarchiveFeatureFlagRequest,
  answers: answer(200, components.FeatureFlagDetail),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
