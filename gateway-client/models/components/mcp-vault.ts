import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** Chooses tools by name, or those that only read. */
export const MCPAllowedTools2 = object({
  read_only: optional(boolean),
  tool_names: optional(list(string)),
});
export interface MCPAllowedTools2 extends ValueOf<typeof MCPAllowedTools2> {}

/** The tools of a server that may be used: a list of names, or a choice. */
export const MCPAllowedTools = union(list(string), MCPAllowedTools2);
export type MCPAllowedTools = ValueOf<typeof MCPAllowedTools>;

/** Whether a call of the server's tools needs approval. */
export const MCPRequireApproval = enumeration({ Always: "always", Never: "never" });
export type MCPRequireApproval = ValueOf<typeof MCPRequireApproval>;

/** Registers an MCP server. */
export const CreateMcpServerRequest = object({
  name: string,
  server_label: string,
  server_url: string,
  server_description: optional(nullable(string)),
  allowed_tools: optional(nullable(MCPAllowedTools)),
  require_approval: optional(MCPRequireApproval),
  metadata: optional(map(json)),
});
export interface CreateMcpServerRequest extends InputOf<typeof CreateMcpServerRequest> {}

/** A registered MCP server as the vault reports it. */
export const McpServer = object({
  id: string,
  object: literal("mcp.server"),
  name: string,
  server_label: string,
  server_url: string,
  server_description: nullable(string),
  allowed_tools: nullable(MCPAllowedTools),
  require_approval: MCPRequireApproval,
  metadata: map(json),
  created_at: dateTime,
  updated_at: dateTime,
});
export interface McpServer extends ValueOf<typeof McpServer> {}

/** One page of registered servers. */
export const McpServerList = object({
  object: literal("list"),
  data: list(McpServer),
  first_id: nullable(string),
  has_more: boolean,
  last_id: nullable(string),
});
export interface McpServerList extends ValueOf<typeof McpServerList> {}

/** The result of a connection test of one server. */
export const McpServerTest = object({
  server_id: string,
  object: literal("mcp.server.test"),
  connected: boolean,
  tool_count: integer,
  tool_names: list(string),
});
export interface McpServerTest extends ValueOf<typeof McpServerTest> {}

/** The kind of a credential. */
export const MCPAuthType = enumeration({
  Bearer: "bearer",
  Authorization: "authorization",
  Headers: "headers",
  None: "none",
});
export type MCPAuthType = ValueOf<typeof MCPAuthType>;

/** Stores a credential for a server. */
export const CreateMcpCredentialRequest = object({
  name: optional(nullable(string)),
  auth_type: optional(MCPAuthType),
  bearer_token: optional(string),
  authorization: optional(string),
  headers: optional(map(string)),
  expires_at: optional(nullable(dateTime)),
});
export interface CreateMcpCredentialRequest extends InputOf<typeof CreateMcpCredentialRequest> {}

/** A stored credential; of the secret itself only a preview comes back. */
export const McpCredential = object({
  id: string,
  object: literal("mcp.credential"),
  server_id: string,
  name: nullable(string),
  auth_type: MCPAuthType,
  authorization_preview: nullable(string),
  header_names: list(string),
  expires_at: nullable(dateTime),
  last_used_at: nullable(dateTime),
  created_at: dateTime,
  updated_at: dateTime,
  revoked_at: nullable(dateTime),
});
export interface McpCredential extends ValueOf<typeof McpCredential> {}

/** One page of a server's credentials. */
export const McpCredentialList = object({
  object: literal("list"),
  data: list(McpCredential),
  first_id: nullable(string),
  has_more: boolean,
  last_id: nullable(string),
});
export interface McpCredentialList extends ValueOf<typeof McpCredentialList> {}

/** What kind of vault object was deleted. */
export const ObjectT = enumeration({
  McpServerDeleted: "mcp.server.deleted",
  McpCredentialDeleted: "mcp.credential.deleted",
});
export type ObjectT = ValueOf<typeof ObjectT>;

/** The answer to deleting a server or a credential. */
export const McpDeleted = object({
  id: string,
  object: ObjectT,
  deleted: literal(true),
});
export interface McpDeleted extends ValueOf<typeof McpDeleted> {}

/** Changes to a server; what is left out stays as it was. */
export const UpdateMcpServerRequest = object({
  name: optional(string),
  server_label: optional(string),
  server_url: optional(string),
  server_description: optional(nullable(string)),
  allowed_tools: optional(nullable(MCPAllowedTools)),
  require_approval: optional(MCPRequireApproval),
  metadata: optional(map(json)),
});
export interface UpdateMcpServerRequest extends InputOf<typeof UpdateMcpServerRequest> {}
