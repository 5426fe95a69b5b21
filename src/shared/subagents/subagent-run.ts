import type { TokenUsage } from "../models/token-usage.ts";
import type { PermissionMode } from "../settings/settings.ts";
import type { AgentMode } from "../timeline/timeline-item.ts";
import type { WorkflowStepKind, WorkflowStepResult } from "../workflows/step-result.ts";
import type { SubagentInfo } from "./subagent-definition.ts";

export const RUN_STATES = [
  "queued",
  "running",
  "needs-input",
  "completed",
  "failed",
  "cancelled",
  "interrupted",
] as const;
type SubagentRunStatus = (typeof RUN_STATES)[number];

export const DELIVERY_STATES = ["pending", "delivering", "delivered", "suppressed"] as const;

/** The workflow step for which a run was started. */
export interface WorkflowChildTag {
  runId: string;
  stepId: string;
  /** The number of the workflow's owner at that time. */
  epoch: number;
  kind: WorkflowStepKind;
}

export interface SubagentRunPolicy {
  scheduledRunId?: string;
  cwd: string;
  model: string;
  thoughtLevel?: string;
  mode: AgentMode;
  permissionMode: PermissionMode;
  tools: string[];
}

/** The delivery of the result to the parent's conversation. */
interface SubagentRunDelivery {
  id: string;
  state: (typeof DELIVERY_STATES)[number];
  /** The process that delivers it. */
  ownerPid?: number;
  ownerId?: string;
  deliveredAt?: number;
  /** The parent's turn that received it. */
  turnId?: string;
}

/** One piece of delegated work and its conversation, with the definition and permissions from its start. */
export interface SubagentRun {
  id: string;
  parentSessionId: string;
  parentTurnId: string;
  workflow?: WorkflowChildTag;
  /** The process that runs the child, and the manager in it. */
  ownerPid: number;
  ownerId: string;
  definition: SubagentInfo;
  assignment: string;
  /** Absent in old records, which can't be continued. */
  systemPrompt?: string;
  context?: string;
  mode: "foreground" | "background";
  policy: SubagentRunPolicy;
  status: SubagentRunStatus;
  createdAt: number;
  updatedAt: number;
  startedAt?: number;
  finishedAt?: number;
  delivery: SubagentRunDelivery;
  /** The number of messages that the child has completed. */
  turnCount: number;
  childSessionId?: string;
  /** Set when the run continues the conversation of an earlier one. */
  continuation?: { rootRunId: string; previousRunId: string; generation: number };
  usage?: TokenUsage;
  result?: string;
  structuredResult?: WorkflowStepResult;
  error?: string;
}
