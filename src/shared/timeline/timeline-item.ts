import type { AttachmentReference } from "../prompts/attachment-block.ts";

export type AgentMode = "build" | "plan";

/** A file before and after an edit. */
export interface ToolDiffDetail {
  path?: string;
  /** Where both texts begin in a long file, of which they are only a part; 1 when absent. */
  firstLine?: number;
  before: string;
  after: string;
}

/** An app that a connector's tool brought along with its result. */
export interface McpAppInstance {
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
  /** Present, like `isError`, once the call's result has been seen. */
  output?: string;
  isError?: boolean;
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
}

/** One item of a session's history, oldest first, as the page draws it. */
export type TimelineItem =
  | UserTimelineItem
  /** `final`: the agent had finished with it; what follows was set off by something else than a request. */
  | { kind: "assistant"; text: string; partId: string; at?: number; final?: true }
  | { kind: "reasoning"; text: string; partId: string }
  | { kind: "tool"; tool: TimelineTool; partId: string };
