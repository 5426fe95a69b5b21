/*
 * Describes the call that reports sandbox usage from a start time on, as a page whose schema is
 * shared. A 422 is tied to the typed validation error.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import {
  boolean,
  type InputOf,
  integer,
  list,
  nullable,
  object,
  optional,
  string,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Only start_time is required. The end, the grouping and the organization ids may each be absent
 * or null, while bucket_width may be absent but not null. Leaving out all_orgs means false.
 */
export const GetSandboxUsageRequest = object({
  start_time: integer,
  end_time: optional(nullable(integer)),
  bucket_width: optional(components.SandboxUsageBucketWidth),
  group_by: optional(nullable(list(string))),
  all_orgs: withDefault(boolean, false),
  org_ids: optional(nullable(list(string))),
  "X-On-Behalf-Of": optional(string),
});
export interface GetSandboxUsageRequest extends InputOf<typeof GetSandboxUsageRequest> {}

/** The use of sandbox sessions, over time. */
export const usageSandbox = endpoint({
  id: "getSandboxUsage",
  at: "GET /api/v1/sandbox/usage",
  request: GetSandboxUsageRequest,
  answers: answer(200, components.SandboxUsagePage),
  errors: typed([422], errors.HTTPValidationError),
});
