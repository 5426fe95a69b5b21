import type { PermissionMode } from "../../shared/settings/settings.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import type { HostToolBrokerOptions } from "./host-tool-calls.ts";
import type { HostToolDefinition } from "./host-tool-definition.ts";

/** The conversation and turn in which a tool is called. */
export interface ToolContext {
  sessionId: string;
  turnId: string;
  cwd: string;
  model: string;
  mode: AgentMode;
  permissionMode: PermissionMode;
  /** Set in a turn that a schedule has started. */
  scheduledRunId?: string;
}

/**
 * Tools that a subsystem provides to a session's agent, but not to its subagents. In plan mode `offered` leaves out those
 * that change something.
 */
export interface SessionTools {
  /** What the tools are for, used in messages that refuse a call. */
  readonly subject: string;
  /** The names of all tools, including those that this turn does not offer. */
  readonly names: ReadonlySet<string>;
  offered(context: ToolContext): HostToolDefinition[];
  /** Answers a text, a `HostToolResult`, or anything else, which the agent gets as JSON. */
  execute(name: string, args: JsonRecord, context: ToolContext, signal: AbortSignal): Promise<unknown>;
  /** Instructions for using them, given to every new agent. */
  readonly guidance?: string;
  readonly options?: HostToolBrokerOptions;
  /** The agent asks no permission for these tools: they ask the person themselves where that is needed. */
  readonly asksItself?: true;
}
