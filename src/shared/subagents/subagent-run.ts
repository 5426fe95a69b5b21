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

/** The workflow step that a run carries out. */
export interface WorkflowChildTag {
  runId: string;
  stepId: string;
  /** The workflow's owner at that time. */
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

/** How far the result is on its way back to the parent conversation. */
interface SubagentRunDelivery {
  id: string;
  state: (typeof DELIVERY_STATES)[number];
  /** Who took it on. */
  ownerPid?: number;
  ownerId?: string;
  deliveredAt?: number;
  /** The parent's turn that got it. */
  turnId?: string;
}

/** One delegated piece of work and its child conversation, under the definition and rights that it began with. */
export interface SubagentRun {
  id: string;
  parentSessionId: string;
  parentTurnId: string;
  workflow?: WorkflowChildTag;
  /** The process that runs the child, and which of its runners. */
  ownerPid: number;
  ownerId: string;
  definition: SubagentInfo;
  assignment: string;
  /** Absent in records of an earlier version, which can't be continued. */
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
  /** Messages that the child has completed. */
  turnCount: number;
  childSessionId?: string;
  /** Present when the run goes on with the conversation of an earlier one. */
  continuation?: { rootRunId: string; previousRunId: string; generation: number };
  usage?: TokenUsage;
  result?: string;
  structuredResult?: WorkflowStepResult;
  error?: string;
}
