/*
 * Describes the GET call that reads the audit trail of flag changes in pages, with 400, 401 and
 * 403 typed as `FeatureFlagError`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `limit` falls back to 50 when left out. `before` is an integer, not a string cursor as in the
 * dataset listings.
 */
export const ListFeatureFlagAuditEntriesRequest = object({
  limit: withDefault(integer, 50),
  before: optional(integer),
  "X-On-Behalf-Of": optional(string),
});
export interface ListFeatureFlagAuditEntriesRequest
  extends InputOf<typeof ListFeatureFlagAuditEntriesRequest> {}

/** One page of who changed which flag, and how. */
export const flagsAuditList = endpoint({
  id: "listFeatureFlagAuditEntries",
  at: "GET /api/v1/flags/audit",
  request: ListFeatureFlagAuditEntriesRequest,
  answers: answer(200, components.FeatureFlagAuditPage),
  errors: typed([400, 401, 403], errors.FeatureFlagError),
});
