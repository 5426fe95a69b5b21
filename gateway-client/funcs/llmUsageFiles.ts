/*
 * Describes the GET call that reports file usage in time buckets, with filters for users and
 * organisations; it shares its page type with the embeddings report.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { UsagePage } from "../models/operations/usage.ts";

/**
 * An input of just start_time is enough and gives buckets of "1d". all_orgs is a string, not a
 * boolean, and group_by takes a list.
 */
export const GetFilesUsageRequest = object({
  start_time: integer,
  end_time: optional(integer),
  bucket_width: withDefault(components.BucketWidth, "1d"),
  limit: optional(integer),
  page: optional(string),
  user_ids: optional(list(string)),
  external_user_ids: optional(list(string)),
  all_orgs: optional(string),
  org_ids: optional(list(string)),
  group_by: optional(list(components.FilesGroupBy)),
  "X-On-Behalf-Of": optional(string),
});
export interface GetFilesUsageRequest extends InputOf<typeof GetFilesUsageRequest> {}

/** The size of the files created, over time. */
export const llmUsageFiles = endpoint({
  id: "getFilesUsage",
  at: "GET /api/v1/llm/usage/files",
  request: GetFilesUsageRequest,
  answers: answer(200, UsagePage),
});
