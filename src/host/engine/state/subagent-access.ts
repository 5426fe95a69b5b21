import type {
  PermissionReply,
  PermissionRequest,
  QuestionAnswers,
  QuestionRequest,
} from "../../../shared/interactions/interaction-requests.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { RuleAnswer } from "../../../shared/protocol/agent-events.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { PermissionAnswerOptions } from "../../harness/agent-harness.ts";
import type { PreparedHarnessSpawn } from "../../harness/child/prepared-spawn.ts";
import type {
  SubagentExecutionMode,
  SubagentMessage,
  SubagentRole,
  SubagentRunRequest,
} from "../../tools/subagents.ts";
import type { SummarisedRun } from "../../tools/workflow-summary.ts";
import type { WorkflowParameters, WorkflowReconciliation } from "../../tools/workflows.ts";
import type { LiveSession } from "./live-session.ts";
import type { TurnRun } from "./turn-run.ts";

/** The turn that subagents start from. */
export interface ParentTurn {
  sessionId: string;
  turnId: string;
  cwd: string;
  model: string;
  thoughtLevel?: string;
  mode: AgentMode;
  permissionMode: PermissionMode;
  scheduledRunId?: string;
  /** What the session's own agent may use. */
  tools: string[];
  preparedSpawn: PreparedHarnessSpawn;
  /** Those that the session's own child was started with. */
  instructions?: string;
}

export interface ParentRole extends SubagentRole {
  tools: string[] | "inherit";
  model: string;
}

/** What sessions and their turns ask of whoever runs their subagents. */
export interface ParentSubagents {
  list(sessionId: string): SubagentRun[];
  withUsage(sessionId: string, usage: TokenUsage): TokenUsage;
  pendingInteractions(sessionId: string): {
    questions: QuestionRequest[];
    permissions: PermissionRequest[];
  };
  /** False when no subagent of the session asked this. */
  replyQuestion(sessionId: string, requestId: string, answers: QuestionAnswers): Promise<boolean>;
  rejectQuestion(sessionId: string, requestId: string): Promise<boolean>;
  replyPermission(
    sessionId: string,
    requestId: string,
    reply: PermissionReply,
    options: PermissionAnswerOptions,
  ): Promise<false | { result: RuleAnswer | undefined }>;
  rejectPermission(
    sessionId: string,
    requestId: string,
    options: PermissionAnswerOptions,
  ): Promise<false | { result: RuleAnswer | undefined }>;
  /** Takes the turn down, with the roles that there are for it. */
  captureParent(turn: ParentTurn): Promise<void>;
  /** The roles of the captured turn. */
  definitions(sessionId: string): ParentRole[];
  run(
    sessionId: string,
    request: SubagentRunRequest,
    turnId: string,
    signal: AbortSignal,
  ): Promise<SubagentRun>;
  sendMessage(
    sessionId: string,
    message: SubagentMessage,
    turnId: string,
    signal: AbortSignal,
  ): Promise<{ runId: string; accepted: boolean; error?: string }>;
  resume(
    sessionId: string,
    request: SubagentMessage & { mode?: SubagentExecutionMode },
    turnId: string,
    signal: AbortSignal,
  ): Promise<SubagentRun>;
  wait(sessionId: string, runId: string): Promise<SubagentRun>;
  cancel(sessionId: string, runId: string): Promise<void>;
  /** Results that could not be delivered are tried again. */
  resetDeliveryFailures(sessionId: string): void;
  /** Hands finished background results to the idle session. */
  deliverPending(sessionId: string): Promise<void>;
  cancelParent(sessionId: string): Promise<void>;
  deleteParent(sessionId: string): Promise<void>;
  dispose(): void;
}

/** Durable workflows, whose steps are subagents' runs. */
export interface ParentWorkflows {
  save(sessionId: string, definition: unknown): unknown;
  definitions(sessionId: string): unknown;
  start(
    sessionId: string,
    request: { name: string; parameters: WorkflowParameters },
    turnId: string,
    signal: AbortSignal,
  ): Promise<SummarisedRun>;
  /** One run for an id, else all of the session. */
  status(sessionId: string, runId?: string): SummarisedRun | SummarisedRun[];
  cancel(sessionId: string, runId: string): Promise<SummarisedRun>;
  /** With `approved`, steps of that epoch whose effects are uncertain may run again. */
  resume(
    sessionId: string,
    request: { runId: string; reconciliation?: WorkflowReconciliation[] },
    turnId: string,
    signal: AbortSignal,
    approved: boolean,
    epoch: number | undefined,
  ): Promise<SummarisedRun>;
}

/** Absent where no subagents run. */
export interface SubagentAccess {
  /** What runs them, when anything has needed it so far. */
  existing(): ParentSubagents | undefined;
  /** The same, made at the first need. */
  obtain(): ParentSubagents;
  /** Absent where no workflows run. */
  workflows?(): ParentWorkflows;
}

/** The subagents that a person names in a message. */
export interface AgentMentions {
  mayBeIn(prompt: string): boolean;
  /** Runs them one after the other; answers what to add to the prompt, or "" when nobody is named. */
  run(session: LiveSession, run: TurnRun, prompt: string): Promise<string>;
}
