import type { JsonRecord } from "../text/json-values.ts";
import type { McpCatalogEntry } from "./catalogue.ts";
import type { ServerTransport } from "./server-entry.ts";

/** How the person signs in to a connector. */
export type McpAuthKind = "oauth" | "headers" | "none";

export type McpAuthState = "not-required" | "pending" | "needs-login" | "connected" | "error";

export type McpServerOrigin =
  | { kind: "custom" }
  | { kind: "catalog"; catalogId: string }
  /** `server` is the name inside the plugin. */
  | { kind: "plugin"; pluginId: string; server: string };

/** The interface that a tool's result opens, as the tool describes it. */
export interface McpToolUi {
  resourceUri?: string;
  /** Who may call the tool; both if absent. */
  visibility?: ("model" | "app")[];
}

export interface McpToolInfo {
  name: string;
  description: string;
  _meta?: { ui: McpToolUi };
}

/** One connector as the settings list it. */
export interface McpServerInfo {
  name: string;
  displayName: string;
  transport: ServerTransport;
  /** Its address or command without secrets. */
  target: string;
  enabled: boolean;
  origin: McpServerOrigin;
  auth: McpAuthKind;
  authState: McpAuthState;
  /** Variables in its configuration that have no value. */
  missingVariables: string[];
  storedVariables: string[];
  hasLiteralSecrets: boolean;
  description?: string;
  authError?: string;
  tools?: McpToolInfo[];
}

export interface McpSettingsSnapshot {
  servers: McpServerInfo[];
  catalog: McpCatalogEntry[];
  proxyActive: boolean;
  /** Why the connectors can't be listed. */
  error?: string;
}

/** The person's input; absent fields keep their stored value. */
export interface McpServerDraft {
  name: string;
  transport: ServerTransport;
  url?: string;
  command?: string;
  /** "" removes the stored folder. */
  cwd?: string;
  catalogId?: string;
  args?: string[];
  headers?: Record<string, string>;
  env?: Record<string, string>;
  /** An empty value removes the stored one. */
  variables?: Record<string, string>;
  /** In milliseconds; null removes the stored value. */
  timeout?: number | null;
  enabled?: boolean;
}

/** A stored connector as its form shows it, with a mask in place of each secret. */
export interface EditableMcpServer {
  name: string;
  transport: ServerTransport;
  enabled: boolean;
  literalSecretHeaders: string[];
  storedVariables: string[];
  url?: string;
  command?: string;
  args?: string[];
  headers?: Record<string, string>;
  env?: Record<string, string>;
  cwd?: string;
  timeout?: number;
  catalogId?: string;
}

export interface McpLoginStart {
  authorizationUrl: string;
  /** Whether a browser was opened on it. */
  opened: boolean;
}

export interface McpTestResult {
  ok: boolean;
  tools: McpToolInfo[];
  authState: McpAuthState;
  error?: string;
}

/** Domains that an app's view may use besides its own. */
export interface McpAppCsp {
  connectDomains?: string[];
  resourceDomains?: string[];
  frameDomains?: string[];
  baseUriDomains?: string[];
}

/** An opened view of an app. */
export interface McpAppView {
  html: string;
  csp: McpAppCsp;
  prefersBorder?: boolean;
  input: JsonRecord;
  result: JsonRecord;
  sandboxUrl: string;
  sandboxOrigin: string;
  viewId: string;
}
