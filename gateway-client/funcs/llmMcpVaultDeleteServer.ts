import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeleteMcpServerRequest = object({
  server_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteMcpServerRequest extends InputOf<typeof DeleteMcpServerRequest> {}

/** Removes a tool server. */
export const llmMcpVaultDeleteServer = endpoint({
  id: "deleteMcpServer",
  at: "DELETE /api/v1/llm/mcp/servers/{server_id}",
  request: DeleteMcpServerRequest,
  answers: answer(200, components.McpDeleted),
});
