import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

export const ListMcpServersRequest = object({
  limit: withDefault(integer, 20),
  after: optional(string),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListMcpServersRequest extends InputOf<typeof ListMcpServersRequest> {}

/** One page of the tool servers. */
export const llmMcpVaultListServers = endpoint({
  id: "listMcpServers",
  at: "GET /api/v1/llm/mcp/servers",
  request: ListMcpServersRequest,
  answers: answer(200, components.McpServerList),
});
