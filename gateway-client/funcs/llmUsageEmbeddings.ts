/*
 * Describes the GET call that reports embeddings use in time buckets, with filters for users,
 * organisations and models; a 200 answer is read as a usage page.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { UsagePage } from "../models/operations/usage.ts";

/**
 * Just start_time is required, and bucket_width falls back to "1d". group_by takes a list even for
 * one grouping, and all_orgs is a string, not a boolean.
 */
export const GetEmbeddingsUsageRequest = object({
  start_time: integer,
  end_time: optional(integer),
  bucket_width: withDefault(components.BucketWidth, "1d"),
  limit: optional(integer),
  page: optional(string),
  user_ids: optional(list(string)),
  external_user_ids: optional(list(string)),
  all_orgs: optional(string),
  org_ids: optional(list(string)),
  group_by: optional(list(components.EmbeddingsGroupBy)),
  models: optional(list(string)),
  "X-On-Behalf-Of": optional(string),
});
export interface GetEmbeddingsUsageRequest extends InputOf<typeof GetEmbeddingsUsageRequest> {}

/** The use of embeddings, over time. */
export const llmUsageEmbeddings = endpoint({
  id: "getEmbeddingsUsage",
  at: "GET /api/v1/llm/usage/embeddings",
  request: GetEmbeddingsUsageRequest,
  answers: answer(200, UsagePage),
});
