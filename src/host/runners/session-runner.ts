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
import type { KnownEntries } from "../../shared/timeline/known-entries.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import type { TimelinePart } from "../../shared/timeline/timeline-part.ts";
import type { PreparedHarnessSpawn } from "../harness/child/preparation/prepared-spawn.ts";
import type { PermissionJournalRecord } from "../permissions/journal.ts";
import type { SessionRegistry, SessionRegistryEntry } from "../sessions/registry-entry.ts";
import type { SessionGoal } from "../sessions/session-goal.ts";

/** The rules for a subagent's conversation; set only by the subagent manager. */
export interface SubagentChildPolicy {
  runId: string;
  parentSessionId: string;
  parentTurnId: string;
  systemPrompt: string;
  tools: string[];
  thoughtLevel?: string;
  maxTurns?: number;
  preparedSpawn?: PreparedHarnessSpawn;
  /** Set for the step of a workflow, which may get its inputs in a file. */
  workflowRunId?: string;
}

export interface AgentStartOptions {
  /** The caller's id for a session that does not exist yet; for a follow-up it may be the session's id. */
  draftId: string;
  turnId: string;
  cwd: string;
  prompt: string;
  /** Set for a follow-up in this session. */
  sessionId?: string;
  model?: string;
  git?: GitPrep;
  /** The agent gets the prompt exactly as it is written. */
  literal?: true;
  mode?: AgentMode;
  turnIndex?: number;
  permissionMode?: PermissionMode;
  scheduledRunId?: string;
  goal?: SessionGoal;
  subagentChild?: SubagentChildPolicy;
}

export interface SessionModes {
  mode: AgentMode;
  permissionMode: PermissionMode;
}

/** How the page shows the running turn. */
export interface SteerOptions {
  mode?: AgentMode | undefined;
  permissionMode?: PermissionMode | undefined;
  /** The place that the page expects for the message. */
  turnIndex?: number | undefined;
  /** The agent gets the message exactly as it is written. */
  literal?: true;
}

export interface AgentStartResult {
  sessionId: string;
  model?: string;
  /** False when the agent did not take the turn although nothing failed. */
  accepted?: boolean;
}

export interface PermissionAnswerOptions {
  /** Store the answer as a rule with this scope. */
  promote?: { scope: RuleScope };
  origin?: PermissionJournalRecord["origin"];
}

/** Runs agent sessions: on this machine, in a cloud sandbox or on a remote host. */
export interface SessionRunner {
  start(options: AgentStartOptions): Promise<AgentStartResult>;
  /** `keepSource`: both sessions stay; otherwise the new one takes the old one's place. */
  branch(sessionId: string, turnIndex: number, keepSource?: boolean): Promise<BranchResult>;
  /** The files that the session's turns have changed, as git names them. */
  changedFiles?(sessionId: string): Promise<string[]>;
  planTurnRestore?(sessionId: string, turnIndex: number): Promise<TurnRestorePreview>;
  restoreTurn?(sessionId: string, turnIndex: number, asOf?: string): Promise<TurnRestoreResult>;
  rewindTurn?(
    sessionId: string,
    turnIndex: number,
    restoreFiles: boolean,
    asOf?: string,
  ): Promise<RewindResult>;
  /**
   * Adds a message to the running turn. Fails when the turn takes none: the page sends it as the next one. Not
   * accepted: only the person can send it again, since it was stopped or may have arrived.
   */
  steer(sessionId: string, prompt: string, options?: SteerOptions): Promise<{ accepted: boolean }>;
  cancel(sessionId: string): Promise<void>;
  compact?(sessionId: string): Promise<CompactResult>;
  /** Deletes the session and everything that the host stores of it. */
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
  /** Stores how the next turn is to be carried out. It may begin without the person, as for a subagent's result. */
  setModes?(sessionId: string, modes: SessionModes): Promise<void>;
  /**
   * An entry's `turnIndex` counts the requests that are shown; the other methods take the same number. A runner may
   * answer more than the `part` that is asked for.
   */
  timeline(sessionId: string, part?: TimelinePart): Promise<SessionTimeline>;
  listSubagentRuns?(sessionId: string): SubagentRun[];
  /** A runner may also answer the entries that are known. */
  subagentDetails?(sessionId: string, runId: string, known?: KnownEntries): Promise<SubagentDetails>;
  cancelSubagent?(sessionId: string, runId: string): Promise<void>;
  /** The sessions with a turn in progress. */
  activeSessions(registry: SessionRegistry): Set<string>;
  /** Ends all children at once. Settles when the last turns are on record. */
  dispose(): void | Promise<void>;
}

/** The runner for this machine, with functions that only it has. */
export interface LocalRunner extends SessionRunner {
  planTurnRestore(sessionId: string, turnIndex: number): Promise<TurnRestorePreview>;
  restoreTurn(sessionId: string, turnIndex: number, asOf?: string): Promise<TurnRestoreResult>;
  rewindTurn(
    sessionId: string,
    turnIndex: number,
    restoreFiles: boolean,
    asOf?: string,
  ): Promise<RewindResult>;
  compact(sessionId: string): Promise<CompactResult>;
  /** False when the session works on another turn, or on one that no schedule started. */
  cancelScheduledRun(sessionId: string, turnId: string): Promise<boolean>;
  /** The sessions on which other programs work. */
  workedOnElsewhere?(): readonly string[];
  /** False for a session of another account or project. */
  isMemorySessionAccessible(entry: SessionRegistryEntry): boolean;
  /** The same check for many sessions, which reads shared state only once. */
  memoryAccessTest(): (entry: SessionRegistryEntry) => boolean;
  /** Stops children whose preferences or account are out of date. */
  refreshProjectMemoryConfiguration(): void;
  /** Replaces each child as soon as its work allows, so that models and connectors are read again. */
  refreshProviderConfiguration(): void;
  /** The tools that the session's subagents may get. */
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

/** Receives the events of a runner. While a promise that it answered is pending, that session's child waits. */
export interface AgentSink {
  event(key: string, event: AgentEvent, turnId: string): undefined | Promise<unknown>;
  /** An event that belongs to no turn. */
  sessionEvent(key: string, event: AgentEvent): undefined | Promise<unknown>;
  /** A new session has its id and its entry in the list; its first turn has not started yet. */
  adopted(draftId: string, sessionId: string, turnId: string): void;
  /** A session has got another id while this program wasn't there. */
  moved?(from: string, to: string): void;
  sessionsChanged(): void;
  /** Starts a turn in an idle session to deliver a background result. */
  continuation?(
    sessionId: string,
    prompt: string,
    policy: ContinuationPolicy,
  ): Promise<{ accepted: boolean; turnId?: string }>;
}
