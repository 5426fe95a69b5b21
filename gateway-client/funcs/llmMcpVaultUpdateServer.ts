import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const UpdateMcpServerRequest = object({
  server_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateMcpServerRequest: components.UpdateMcpServerRequest,
});
export interface UpdateMcpServerRequest extends InputOf<typeof UpdateMcpServerRequest> {}

/** Changes a tool server. */
export const llmMcpVaultUpdateServer = endpoint({
  id: "updateMcpServer",
  at: "POST /api/v1/llm/mcp/servers/{server_id}",
  request: UpdateMcpServerRequest,
  answers: answer(200, components.McpServer),
});
