import type {
  PermissionReply,
  PermissionRequest,
  QuestionAnswers,
  QuestionRequest,
} from "../../../shared/interactions/interaction-requests.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { RuleAnswer } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { PermissionAnswerOptions } from "../../harness/agent-harness.ts";
import type { LiveSession } from "./live-session.ts";
import type { TurnRun } from "./turn-run.ts";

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
  /** Hands finished background results to the idle session. */
  deliverPending(sessionId: string): Promise<void>;
  cancelParent(sessionId: string): Promise<void>;
  deleteParent(sessionId: string): Promise<void>;
  dispose(): void;
}

/** Absent where no subagents run. */
export interface SubagentAccess {
  /** What runs them, when anything has needed it so far. */
  existing(): ParentSubagents | undefined;
  /** The same, made at the first need. */
  obtain(): ParentSubagents;
}

/** The subagents that a person names in a message. */
export interface AgentMentions {
  mayBeIn(prompt: string): boolean;
  /** Runs them one after the other; answers what to add to the prompt, or "" when nobody is named. */
  run(session: LiveSession, run: TurnRun, prompt: string): Promise<string>;
}
