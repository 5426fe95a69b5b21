import type { TokenUsage } from "../models/token-usage.ts";
import type { PermissionMode } from "../settings/settings.ts";
import type { AgentMode } from "../timeline/timeline-item.ts";

export const RUN_STATES = [
  "queued",
  "running",
  "needs-input",
  "completed",
  "failed",
  "cancelled",
  "interrupted",
] as const;
export type SubagentRunStatus = (typeof RUN_STATES)[number];

/** One delegated piece of work and its child conversation. */
export interface SubagentRun {
  id: string;
  parentSessionId: string;
  parentTurnId: string;
  definition: { name: string; description?: string; [further: string]: unknown };
  assignment: string;
  mode: "foreground" | "background";
  policy: {
    scheduledRunId?: string;
    cwd: string;
    model: string;
    thoughtLevel?: string;
    mode: AgentMode;
    permissionMode: PermissionMode;
    tools: string[];
  };
  status: SubagentRunStatus;
  createdAt: number;
  updatedAt: number;
  startedAt?: number;
  finishedAt?: number;
  delivery: { id: string; state: "pending" | "delivering" | "delivered" | "suppressed"; turnId?: string };
  turnCount: number;
  childSessionId?: string;
  usage?: TokenUsage;
  result?: string;
  error?: string;
}
