import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CreateMcpCredentialRequest = object({
  server_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateMcpCredentialRequest: components.CreateMcpCredentialRequest,
});
export interface CreateMcpCredentialRequest extends InputOf<typeof CreateMcpCredentialRequest> {}

/** Attaches a credential to a tool server. */
export const llmMcpVaultCreateCredential = endpoint({
  id: "createMcpCredential",
  at: "POST /api/v1/llm/mcp/servers/{server_id}/credentials",
  request: CreateMcpCredentialRequest,
  answers: answer(201, components.McpCredential),
});
