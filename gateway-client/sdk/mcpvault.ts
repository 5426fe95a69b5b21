import { llmMcpVaultCreateCredential } from "../funcs/llmMcpVaultCreateCredential.ts";
import { llmMcpVaultCreateServer } from "../funcs/llmMcpVaultCreateServer.ts";
import { llmMcpVaultDeleteCredential } from "../funcs/llmMcpVaultDeleteCredential.ts";
import { llmMcpVaultDeleteServer } from "../funcs/llmMcpVaultDeleteServer.ts";
import { llmMcpVaultGetServer } from "../funcs/llmMcpVaultGetServer.ts";
import { llmMcpVaultListCredentials } from "../funcs/llmMcpVaultListCredentials.ts";
import { llmMcpVaultListServers } from "../funcs/llmMcpVaultListServers.ts";
import { llmMcpVaultTestServer } from "../funcs/llmMcpVaultTestServer.ts";
import { llmMcpVaultUpdateServer } from "../funcs/llmMcpVaultUpdateServer.ts";
import { group } from "../lib/group.ts";

/** Tool servers and their credentials. */
export class McpVault extends group({
  createServer: llmMcpVaultCreateServer,
  listServers: llmMcpVaultListServers,
  getServer: llmMcpVaultGetServer,
  updateServer: llmMcpVaultUpdateServer,
  deleteServer: llmMcpVaultDeleteServer,
  createCredential: llmMcpVaultCreateCredential,
  listCredentials: llmMcpVaultListCredentials,
  deleteCredential: llmMcpVaultDeleteCredential,
  testServer: llmMcpVaultTestServer,
}) {}
