import type { HostAuthState } from "../account/auth-state.ts";
import type { BudgetSummary } from "../account/budget-summary.ts";
import type { McpSettingsSnapshot } from "../connectors/connector-records.ts";
import type { PluginSettingsSnapshot } from "../plugins/plugin-settings.ts";
import type { PublicHostSettings } from "../settings/settings.ts";
import type { AgentEvent, SessionMeta } from "./agent-events.ts";

/** Messages from the host to every window. */
export type BridgePush =
  /** `key` is the session's id, or the draft's until the session exists. */
  | { kind: "agent-event"; key: string; event: AgentEvent; turnId?: string }
  /** `withheld` is the number of sessions hidden until their account is confirmed. */
  | { kind: "sessions-changed"; sessions: SessionMeta[]; withheld?: number }
  | { kind: "session-adopted"; draftId: string; sessionId: string; turnId: string }
  | { kind: "settings-changed"; settings: PublicHostSettings }
  | { kind: "auth-changed"; state: HostAuthState }
  | { kind: "models-changed"; models: string[]; localModels: string[]; imageModels?: string[] }
  | { kind: "budgets-changed"; summary: BudgetSummary | null }
  | { kind: "mcp-changed"; settings: McpSettingsSnapshot }
  | { kind: "plugins-changed"; settings: PluginSettingsSnapshot }
  /** Has no content: its acknowledgement tells that the page has handled all earlier pushes. */
  | { kind: "ping" };
