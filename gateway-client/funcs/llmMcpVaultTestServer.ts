import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const TestMcpServerRequest = object({
  server_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface TestMcpServerRequest extends InputOf<typeof TestMcpServerRequest> {}

/** Has the gateway try to connect to a tool server. */
export const llmMcpVaultTestServer = endpoint({
  id: "testMcpServer",
  at: "POST /api/v1/llm/mcp/servers/{server_id}/test",
  request: TestMcpServerRequest,
  answers: answer(200, components.McpServerTest),
});
