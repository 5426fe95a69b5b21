import type { McpAppView } from "../../shared/connectors/connector-records.ts";
import type { GitPrep } from "../../shared/git/repo-info.ts";
import type { PermissionReply, QuestionAnswers } from "../../shared/interactions/interaction-requests.ts";
import type { RuleScope } from "../../shared/permissions/rule-offer.ts";
import type {
  AgentEvent,
  BranchResult,
  CompactResult,
  RewindResult,
  RuleAnswer,
  SessionTimeline,
  SubagentDetails,
  TurnRestorePreview,
  TurnRestoreResult,
} from "../../shared/protocol/agent-events.ts";
import type { PermissionMode } from "../../shared/settings/settings.ts";
import type { SubagentRun } from "../../shared/subagents/subagent-run.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import type { PermissionJournalRecord } from "../permissions/journal.ts";
import type { SessionRegistry, SessionRegistryEntry } from "../sessions/registry-entry.ts";
import type { SessionGoal } from "../sessions/session-goal.ts";
import type { PreparedHarnessSpawn } from "./child/preparation/prepared-spawn.ts";

/** Under what a subagent's conversation runs; set only by the subagent manager. */
export interface SubagentChildPolicy {
  runId: string;
  parentSessionId: string;
  parentTurnId: string;
  systemPrompt: string;
  tools: string[];
  thoughtLevel?: string;
  maxTurns?: number;
  preparedSpawn?: PreparedHarnessSpawn;
  /** Present for the step of a workflow, which may find its inputs in a file. */
  workflowRunId?: string;
}

export interface AgentStartOptions {
  /** The caller's key of a session that does not exist yet; for a follow-up it may be the session's id. */
  draftId: string;
  turnId: string;
  cwd: string;
  prompt: string;
  /** Present: a follow-up of that session. */
  sessionId?: string;
  model?: string;
  git?: GitPrep;
  /** The prompt reaches the agent as it is written. */
  literal?: true;
  mode?: AgentMode;
  turnIndex?: number;
  permissionMode?: PermissionMode;
  scheduledRunId?: string;
  goal?: SessionGoal;
  subagentChild?: SubagentChildPolicy;
}

export interface AgentStartResult {
  sessionId: string;
  model?: string;
  /** False: the harness did not take the turn although nothing failed. */
  accepted?: boolean;
}

export interface PermissionAnswerOptions {
  /** Store the answer as a rule of this scope. */
  promote?: { scope: RuleScope };
  origin?: PermissionJournalRecord["origin"];
}

/** Whatever runs agent sessions: on this machine, in a cloud sandbox or on a remote host. */
export interface AgentHarness {
  start(options: AgentStartOptions): Promise<AgentStartResult>;
  /** `keepSource`: both sessions stay; otherwise the new one takes the old one's place. */
  branch(sessionId: string, turnIndex: number, keepSource?: boolean): Promise<BranchResult>;
  planTurnRestore?(sessionId: string, turnIndex: number): Promise<TurnRestorePreview>;
  restoreTurn?(sessionId: string, turnIndex: number): Promise<TurnRestoreResult>;
  rewindTurn?(sessionId: string, turnIndex: number, restoreFiles: boolean): Promise<RewindResult>;
  steer(
    sessionId: string,
    prompt: string,
    mode?: AgentMode,
    permissionMode?: PermissionMode,
    turnIndex?: number,
    literal?: boolean,
  ): Promise<{ accepted: boolean }>;
  cancel(sessionId: string): Promise<void>;
  compact?(sessionId: string): Promise<CompactResult>;
  /** Afterwards the session and what the host kept of it are gone. */
  close(sessionId: string): Promise<void>;
  replyQuestion(sessionId: string, requestId: string, answers: QuestionAnswers): Promise<void>;
  rejectQuestion(sessionId: string, requestId: string): Promise<void>;
  replyPermission(
    sessionId: string,
    requestId: string,
    reply: PermissionReply,
    options?: PermissionAnswerOptions,
  ): Promise<RuleAnswer | undefined>;
  rejectPermission(
    sessionId: string,
    requestId: string,
    options?: PermissionAnswerOptions,
  ): Promise<RuleAnswer | undefined>;
  /** A blank selector clears the session's model. */
  setModel(sessionId: string, selector: string): void;
  /** A request's `turnIndex` is its place among those that are shown: the number that the others here take. */
  timeline(sessionId: string): Promise<SessionTimeline>;
  listSubagentRuns?(sessionId: string): SubagentRun[];
  subagentDetails?(sessionId: string, runId: string): Promise<SubagentDetails>;
  cancelSubagent?(sessionId: string, runId: string): Promise<void>;
  /** The sessions with a turn in progress. */
  activeSessions(registry: SessionRegistry): Set<string>;
  dispose(): void;
}

/** The harness of this machine, with what only it can do. */
export interface LocalHarness extends AgentHarness {
  planTurnRestore(sessionId: string, turnIndex: number): Promise<TurnRestorePreview>;
  restoreTurn(sessionId: string, turnIndex: number): Promise<TurnRestoreResult>;
  rewindTurn(sessionId: string, turnIndex: number, restoreFiles: boolean): Promise<RewindResult>;
  compact(sessionId: string): Promise<CompactResult>;
  /** False when the session works on another turn, or the turn is no scheduled one. */
  cancelScheduledRun(sessionId: string, turnId: string): Promise<boolean>;
  /** False for a session of another account or project. */
  isMemorySessionAccessible(entry: SessionRegistryEntry): boolean;
  /** The same test for many sessions in one go. */
  memoryAccessTest(): (entry: SessionRegistryEntry) => boolean;
  /** Ends children that a memory preference or an account change has left behind. */
  refreshProjectMemoryConfiguration(): void;
  /** Has children read the models and connectors anew, each as soon as its work allows. */
  refreshProviderConfiguration(): void;
  /** The tools that a subagent of the session may be given. */
  subagentTools?(sessionId?: string): string[];
  /** Settles when no subagent is at work and every result has reached its session. */
  drainSubagents?(): Promise<void>;
  /** Absent where connectors bring no apps. */
  readonly apps?: ConnectorApps;
}

/** The interactive views that connectors' tools open on the page. */
export interface ConnectorApps {
  read(sessionId: string, instanceId: string): Promise<McpAppView>;
  callTool(
    sessionId: string,
    instanceId: string,
    name: string,
    input: JsonRecord,
    viewId: string,
    signal: AbortSignal,
  ): Promise<JsonRecord>;
  dispose(sessionId: string, instanceId: string, viewId: string): void;
}

export interface ContinuationPolicy {
  deliveryId: string;
  mode: AgentMode;
  permissionMode: PermissionMode;
  scheduledRunId?: string;
  model?: string;
}

/** Where a harness reports. A promise answered by an event holds that session's child until it settles. */
export interface AgentSink {
  event(key: string, event: AgentEvent, turnId: string): undefined | Promise<unknown>;
  /** An event that belongs to no turn. */
  sessionEvent(key: string, event: AgentEvent): undefined | Promise<unknown>;
  /** A new session has its id and its record; its first turn is not launched yet. */
  adopted(draftId: string, sessionId: string, turnId: string): void;
  sessionsChanged(): void;
  /** Starts a new turn of an idle session with a background result. */
  continuation?(
    sessionId: string,
    prompt: string,
    policy: ContinuationPolicy,
  ): Promise<{ accepted: boolean; turnId?: string }>;
}
