/*
 * Ties each connector request's name to the type of its parameters and of its answer; nothing here
 * exists at run time. Requests that change a connector, such as saving or deleting, answer with
 * the whole settings snapshot, so the caller can replace its list. A view of an app is first read,
 * and the later requests about it send back the id from that answer.
 */
import type { Method, Nothing } from "../protocol/method.ts";
import type { JsonRecord } from "../text/json-values.ts";
import type {
  EditableMcpServer,
  McpAppView,
  McpLoginStart,
  McpServerDraft,
  McpSettingsSnapshot,
  McpTestResult,
} from "./connector-records.ts";

interface Named {
  name: string;
}

/**
 * Reading takes this without `viewId`, because that id first comes with the answer, in
 * `McpAppView`.
 */
interface ViewPlace {
  sessionId: string;
  instanceId: string;
  viewId: string;
}

export interface ConnectorMethods {
  "mcp/list": Method<undefined, McpSettingsSnapshot>;
  "mcp/get": Method<Named, EditableMcpServer>;
  "mcp/save": Method<{ server: McpServerDraft }, McpSettingsSnapshot>;
  /** Moves secrets from headers into variables. */
  "mcp/moveSecrets": Method<Named, McpSettingsSnapshot>;
  "mcp/delete": Method<Named, McpSettingsSnapshot>;
  "mcp/setEnabled": Method<Named & { enabled: boolean }, McpSettingsSnapshot>;
  /** `reopen` shows the page of a running sign-in again. */
  "mcp/login": Method<Named & { reopen?: boolean }, McpLoginStart>;
  "mcp/cancelLogin": Method<Named, McpSettingsSnapshot>;
  "mcp/logout": Method<Named, McpSettingsSnapshot>;
  "mcp/test": Method<Named, McpTestResult>;

  "mcpApp/read": Method<Omit<ViewPlace, "viewId">, McpAppView>;
  "mcpApp/callTool": Method<ViewPlace & { callId: string; name: string; arguments: JsonRecord }, JsonRecord>;
  "mcpApp/cancelTool": Method<ViewPlace & { callId: string }, Nothing>;
  "mcpApp/dispose": Method<ViewPlace, Nothing>;
}
