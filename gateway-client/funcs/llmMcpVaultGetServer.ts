import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const GetMcpServerRequest = object({
  server_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetMcpServerRequest extends InputOf<typeof GetMcpServerRequest> {}

/** One tool server. */
export const llmMcpVaultGetServer = endpoint({
  id: "getMcpServer",
  at: "GET /api/v1/llm/mcp/servers/{server_id}",
  request: GetMcpServerRequest,
  answers: answer(200, components.McpServer),
});
