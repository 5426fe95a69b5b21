import {
  enumeration,
  integer,
  list,
  literal,
  nullable,
  number,
  object,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** What the usage of conversations and of files can be grouped by. */
export const ConversationsGroupBy = enumeration({
  UserId: "user_id",
  ApiKeyId: "api_key_id",
  OrgId: "org_id",
});
export type ConversationsGroupBy = ValueOf<typeof ConversationsGroupBy>;

/** What the usage of embeddings can be grouped by. */
export const EmbeddingsGroupBy = enumeration({
  UserId: "user_id",
  ApiKeyId: "api_key_id",
  OrgId: "org_id",
  Model: "model",
});
export type EmbeddingsGroupBy = ValueOf<typeof EmbeddingsGroupBy>;

/** What the usage of extractions can be grouped by. */
export const ExtractGroupBy = enumeration({ UserId: "user_id", ApiKeyId: "api_key_id", Model: "model" });
export type ExtractGroupBy = ValueOf<typeof ExtractGroupBy>;

/** What the usage of responses can be grouped by. */
export const ResponsesGroupBy = enumeration({
  UserId: "user_id",
  ApiKeyId: "api_key_id",
  OrgId: "org_id",
  Model: "model",
  Background: "background",
});
export type ResponsesGroupBy = ValueOf<typeof ResponsesGroupBy>;

/** What the usage of vector stores can be grouped by. */
export const VectorStoresGroupBy = enumeration({ UserId: "user_id", ApiKeyId: "api_key_id" });
export type VectorStoresGroupBy = ValueOf<typeof VectorStoresGroupBy>;

/** What costs can be grouped by. */
export const CostsUsageGroupBy = enumeration({
  Model: "model",
  ApiKeyId: "api_key_id",
  TeamId: "team_id",
  ExternalUserId: "external_user_id",
  OrgId: "org_id",
});
export type CostsUsageGroupBy = ValueOf<typeof CostsUsageGroupBy>;

/** What one group cost; what it isn't grouped by is null. */
export const CostGroupRow = object({
  model: nullable(string),
  api_key_id: nullable(string),
  team_id: nullable(string),
  external_user_id: nullable(string),
  org_id: nullable(string),
  cost: number,
  cost_nano: string,
});
export interface CostGroupRow extends ValueOf<typeof CostGroupRow> {}

/** What models cost over a stretch of time. */
export const UsageCostsResponse = object({
  object: literal("usage.costs"),
  currency: nullable(string),
  start_time: integer,
  end_time: integer,
  group_by: list(CostsUsageGroupBy),
  data: list(CostGroupRow),
  total_cost: number,
  total_cost_nano: string,
});
export interface UsageCostsResponse extends ValueOf<typeof UsageCostsResponse> {}

/** Files are grouped like conversations. */
export { ConversationsGroupBy as FilesGroupBy };
