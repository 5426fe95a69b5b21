import type {
  PermissionReply,
  PermissionRequest,
  QuestionAnswers,
  QuestionRequest,
} from "../interactions/interaction-requests.ts";
import type { TokenUsage } from "../models/token-usage.ts";
import type { OfferedRuleResult, RuleOffer } from "../permissions/rule-offer.ts";
import type { PermissionMode } from "../settings/settings.ts";
import type { SubagentRun } from "../subagents/subagent-run.ts";
import type {
  AgentMode,
  McpAppInstance,
  TimelineItem,
  ToolDiffDetail,
  UserTimelineItem,
} from "../timeline/timeline-item.ts";
import type { PlanStep } from "../todo-plan/todo-plan.ts";

export type TurnStatus = "running" | "done" | "error" | "cancelled" | "idle";

/** The events of an agent's turn. */
export type AgentEvent =
  /** `since` tells when a running turn has begun, if that was before this event. */
  | { type: "status"; status: TurnStatus; since?: number }
  | { type: "done" }
  | { type: "error"; message: string }
  | { type: "assistant-delta"; text: string; partId: string }
  | { type: "reasoning-delta"; text: string; partId: string }
  /** The complete text of a part, which replaces its deltas. Notes of the host have no part. */
  | { type: "assistant-message"; text: string; partId?: string; synthetic?: true }
  | { type: "reasoning-message"; text: string; partId: string }
  /** The agent had answered, and now goes on with what arrived meanwhile, such as a subagent's result. */
  | { type: "answered" }
  | { type: "tool-start"; callId: string; name: string; args: Record<string, unknown> }
  | {
      type: "tool-end";
      callId: string;
      name: string;
      output: string;
      isError: boolean;
      /** The person or a rule said no, so it never ran. */
      refused?: true;
      detail?: ToolDiffDetail;
      app?: McpAppInstance;
    }
  | { type: "preview-url"; callId: string; url: string }
  | { type: "plan"; steps: PlanStep[] }
  | { type: "usage"; usage: TokenUsage }
  /** The current usage without a new message. */
  | { type: "usage-snapshot"; usage: TokenUsage }
  | {
      type: "compaction";
      phase: "started" | "completed" | "failed";
      trigger: "auto" | "manual";
      tokensBefore?: number;
      tokensAfter?: number;
      message?: string;
    }
  | { type: "permission-asked"; request: PermissionRequest; offer?: RuleOffer }
  /** `withdrawn`: the card closed before the person had answered it. */
  | { type: "permission-resolved"; requestID: string; reply: PermissionReply; withdrawn?: true }
  | { type: "question-asked"; request: QuestionRequest }
  | { type: "question-resolved"; requestID: string; answers: QuestionAnswers }
  | { type: "question-resolved"; requestID: string; rejected: true }
  | { type: "subagent-run"; run: SubagentRun }
  /** The agent never got this request, so it returns to the console. */
  | { type: "request-returned"; request: UnsentRequest }
  /** The page has to read the timeline again. */
  | { type: "timeline-invalidated" };

/** A request that was stopped or cut off before the agent had it. */
export type UnsentRequest = Pick<UserTimelineItem, "text" | "turnIndex" | "attachments" | "mode">;

/** A message for the running turn that its agent has not taken up yet. */
export type WaitingMessage = UnsentRequest & Pick<UserTimelineItem, "at">;

/** One row of the session list. */
export interface SessionMeta {
  id: string;
  cwd: string;
  title: string;
  status: "running" | "idle";
  /** Another program works on it, which reports nothing of that here. */
  elsewhere?: true;
  createdAt: number;
  updatedAt: number;
  model?: string;
  archived?: true;
  pinned?: true;
  /** The folder of which `cwd` was made as a separate copy, which may be deleted by now. */
  copyOf?: string;
  /** Ids that the session had before requests in it were edited. */
  formerIds?: string[];
}

export interface SessionTimeline {
  entries: TimelineItem[];
  historyUnavailable?: true;
  /** The reason, in words for the person. */
  historyProblem?: string;
  /** Requests that an ended host had not yet given back; each is reported only once. */
  unsent?: UnsentRequest[];
  /** They follow the entries. What the agent does before it takes them up still belongs to the request before. */
  waiting?: WaitingMessage[];
  /** The numbers of requests whose file changes were undone. */
  undone?: number[];
  usage?: TokenUsage;
  runs?: SubagentRun[];
  questions?: QuestionRequest[];
  permissions?: PermissionRequest[];
  mode?: AgentMode;
  permissionMode?: PermissionMode;
}

export interface BranchResult {
  sessionId: string;
  mode?: AgentMode;
}

export interface TurnRestorePreview {
  available: boolean;
  reason?: "no-checkpoint" | "no-repo" | "nothing-to-do";
  restored: string[];
  deleted: string[];
  /** Files among them that the person or another session has changed since. */
  changedSince?: string[];
  /** Files among them that changed while a command ran, so that nobody knows who wrote them. */
  besideCommand?: string[];
  /**
   * Changed files that will not be restored: git ignores them or can't store them, they are too large to be copied at
   * each turn, or the agent has only moved them there.
   */
  leftOut?: string[];
  /** Those of the files left out that are no longer there. */
  gone?: string[];
  /** Where the present state of the files goes that are replaced or deleted. Absent if there are none. */
  replacedGo?: "to-trash" | "nowhere";
  /** The snapshot of the files that this describes. */
  asOf?: string;
}

export interface TurnRestoreResult {
  restored: string[];
  deleted: string[];
  failed: string[];
  reason?: "no-checkpoint" | "no-repo";
  /** Some of the files have changed since the preview that the person saw. Nothing was done; this is the new one. */
  changed?: TurnRestorePreview;
}

export interface RewindResult extends Partial<BranchResult> {
  forked: boolean;
  forkError?: string;
  restore?: TurnRestoreResult;
  restoreError?: string;
}

export type CompactResult = { compacted: true } | { compacted: false; message: string };

/** The answer to a permission card, with a rule to store. */
export interface RuleAnswer {
  rule: OfferedRuleResult;
}

export interface SubagentDetails {
  run: SubagentRun;
  entries: TimelineItem[];
  /** So many entries come before these; the asker has them. */
  known?: number;
  questions?: QuestionRequest[];
  permissions?: PermissionRequest[];
}

/** The purpose of a turn that the page starts. */
export type AgentIntent =
  | "implement-plan"
  | { kind: "pull-request-create"; creationMode: "ready" | "draft" | "manual" }
  | { kind: "pull-request-review-address"; reviewCommentCount: number }
  | { kind: "review-comments"; commentCount: number }
  | {
      kind: "pull-request-checks-fix";
      failedCheckCount: number;
      runCount: number;
      logsAvailable: boolean;
    };
