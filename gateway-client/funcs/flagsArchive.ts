/*
 * Describes the POST call that archives a flag. The key travels in the path and a 200 returns the
 * flag as a `FeatureFlagDetail`, so no second read is needed.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * No body entry exists: the key alone says what to archive.
 */
export const ArchiveFeatureFlagRequest = object({
  key: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ArchiveFeatureFlagRequest extends InputOf<typeof ArchiveFeatureFlagRequest> {}

/** Archives a flag, which keeps its settings. */
export const flagsArchive = endpoint({
  id: "archiveFeatureFlag",
  at: "POST /api/v1/flags/{key}/archive",
  request: ArchiveFeatureFlagRequest,
  answers: answer(200, components.FeatureFlagDetail),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
