import type { PermissionMode } from "../../shared/settings/settings.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import type { HostToolBrokerOptions } from "./call-broker.ts";
import type { HostToolDefinition } from "./host-tool-definition.ts";

/** The conversation and turn that a call comes from. */
export interface ToolContext {
  sessionId: string;
  turnId: string;
  cwd: string;
  model: string;
  mode: AgentMode;
  permissionMode: PermissionMode;
  /** Only in a turn that a schedule started. */
  scheduledRunId?: string;
}

/** Tools that a subsystem gives the agent of a session. Its subagents get none of them. */
export interface SessionTools {
  /** What they work on, as their refusals call it. */
  readonly subject: string;
  /** All that there are, also those that this turn doesn't offer. */
  readonly names: ReadonlySet<string>;
  offered(context: ToolContext): HostToolDefinition[];
  execute(name: string, args: JsonRecord, context: ToolContext, signal: AbortSignal): Promise<unknown>;
  /** How to use them; every new agent is told. */
  readonly guidance?: string;
  readonly options?: HostToolBrokerOptions;
  /** The agent needs no approval for them: they ask the person themselves, where that is needed. */
  readonly asksItself?: true;
}
