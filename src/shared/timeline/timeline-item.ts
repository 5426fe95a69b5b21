import type { AttachmentReference } from "../prompts/attachment-block.ts";

export type AgentMode = "build" | "plan";

/** A file before and after an edit. */
export interface ToolDiffDetail {
  path?: string;
  /** The first line's number in a long file of which the texts are only a part; 1 when absent. */
  firstLine?: number;
  before: string;
  after: string;
}

/** An app that came with the result of a connector's tool. */
export interface McpAppInstance {
  /** "" when the view has ended with its agent. */
  instanceId: string;
  serverId: string;
  toolName: string;
  resourceUri: string;
}

export interface TimelineTool {
  callId: string;
  name: string;
  args: Record<string, unknown>;
  app?: McpAppInstance;
  /** Set together with `isError` when the call's result is known. */
  output?: string;
  /** There is an output, which is sent when it is asked for. */
  isLeftOut?: true;
  isError?: boolean;
  /** The person or a rule said no, so it never ran. */
  refused?: true;
  /** Local addresses that the command printed. */
  previews?: string[];
  detail?: ToolDiffDetail;
}

export interface UserTimelineItem {
  kind: "user";
  /** The request as the person typed it. */
  text: string;
  partId: string;
  turnIndex: number;
  mode?: AgentMode;
  attachments?: AttachmentReference[];
  at?: number;
  /** When the agent began and finished its work on the request, if known. */
  startedAt?: number;
  endedAt?: number;
}

/** Events of a turn other than the agent's texts and tool calls. */
export type TimelineNote =
  /** An error after which the turn may have continued. */
  | { type: "error"; message: string }
  /** The turn ended with an error. */
  | { type: "failed"; message: string }
  | { type: "cancelled" }
  | { type: "compacted"; before?: number; after?: number }
  | { type: "compaction-failed"; message: string };

/** An item of a session's history as the page shows it. */
export type TimelineItem =
  | UserTimelineItem
  /**
   * `final`: the agent had finished its answer; what follows was not started by a request. `cutOff`: the agent ended
   * while it wrote this.
   */
  | {
      kind: "assistant";
      text: string;
      partId: string;
      at?: number;
      final?: true;
      synthetic?: true;
      cutOff?: true;
    }
  /** `ms`: the duration, if known. */
  | { kind: "reasoning"; text: string; partId: string; ms?: number }
  | { kind: "tool"; tool: TimelineTool; partId: string }
  | { kind: "note"; note: TimelineNote; partId: string };
