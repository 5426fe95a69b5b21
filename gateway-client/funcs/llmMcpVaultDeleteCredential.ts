import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeleteMcpCredentialRequest = object({
  credential_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteMcpCredentialRequest extends InputOf<typeof DeleteMcpCredentialRequest> {}

/** Removes a credential. */
export const llmMcpVaultDeleteCredential = endpoint({
  id: "deleteMcpCredential",
  at: "DELETE /api/v1/llm/mcp/credentials/{credential_id}",
  request: DeleteMcpCredentialRequest,
  answers: answer(200, components.McpDeleted),
});
