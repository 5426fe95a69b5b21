import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CreateMcpServerRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateMcpServerRequest: components.CreateMcpServerRequest,
});
export interface CreateMcpServerRequest extends InputOf<typeof CreateMcpServerRequest> {}

/** Registers a tool server. */
export const llmMcpVaultCreateServer = endpoint({
  id: "createMcpServer",
  at: "POST /api/v1/llm/mcp/servers",
  request: CreateMcpServerRequest,
  answers: answer(201, components.McpServer),
});
