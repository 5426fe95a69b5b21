/*
 * Describes usage reports as pages of time buckets, shared by eight kinds of usage. The kinds
 * differ only in the entries of `results`, which are left as general JSON here.
 */
import {
  boolean,
  integer,
  json,
  list,
  literal,
  nullable,
  object,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/**
 * Since `results` holds plain JSON, the compiler knows no field names in it, and callers have to
 * check the entries themselves.
 */
export const UsageBucket = object({
  object: literal("bucket"),
  start_time: integer,
  end_time: integer,
  results: list(json),
});
export interface UsageBucket extends ValueOf<typeof UsageBucket> {}
export {
  UsageBucket as GetClassifyUsageData,
  UsageBucket as GetCompletionsUsageData,
  UsageBucket as GetConversationsUsageData,
  UsageBucket as GetEmbeddingsUsageData,
  UsageBucket as GetExtractUsageData,
  UsageBucket as GetFilesUsageData,
  UsageBucket as GetResponsesUsageData,
  UsageBucket as GetVectorStoresUsageData,
};

/**
 * `next_page` must be present but may be null, so test it before passing it on as a cursor.
 */
export const UsagePage = object({
  object: literal("page"),
  data: list(UsageBucket),
  has_more: boolean,
  next_page: nullable(string),
});
export interface UsagePage extends ValueOf<typeof UsagePage> {}
export {
  UsagePage as GetClassifyUsageResponseBody,
  UsagePage as GetCompletionsUsageResponseBody,
  UsagePage as GetConversationsUsageResponseBody,
  UsagePage as GetEmbeddingsUsageResponseBody,
  UsagePage as GetExtractUsageResponseBody,
  UsagePage as GetFilesUsageResponseBody,
  UsagePage as GetResponsesUsageResponseBody,
  UsagePage as GetVectorStoresUsageResponseBody,
};
