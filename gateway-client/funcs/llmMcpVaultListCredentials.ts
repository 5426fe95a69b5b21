import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  type InputOf,
  integer,
  object,
  optional,
  string,
  union,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

export const IncludeRevoked = union(boolean, string);
export type IncludeRevoked = InputOf<typeof IncludeRevoked>;

export const ListMcpCredentialsRequest = object({
  server_id: string,
  limit: withDefault(integer, 20),
  after: optional(string),
  order: withDefault(SortOrder, "desc"),
  include_revoked: optional(IncludeRevoked),
  "X-On-Behalf-Of": optional(string),
});
export interface ListMcpCredentialsRequest extends InputOf<typeof ListMcpCredentialsRequest> {}

/** One page of a tool server's credentials. */
export const llmMcpVaultListCredentials = endpoint({
  id: "listMcpCredentials",
  at: "GET /api/v1/llm/mcp/servers/{server_id}/credentials",
  request: ListMcpCredentialsRequest,
  answers: answer(200, components.McpCredentialList),
});
