import type { ModelChoice } from "../../../shared/models/model-choice.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { CapturedCheckpoint } from "../../git/checkpoints/checkpoint-capture.ts";
import type { AgentSink } from "../../harness/agent-harness.ts";
import type { HarnessChild, HarnessEventFrame } from "../../harness/child/harness-child.ts";
import type { SpawnConnectors } from "../../harness/child/preparation/prepare-spawn.ts";
import type {
  HarnessModelSelection,
  HarnessSpawn,
  PreparedHarnessSpawn,
} from "../../harness/child/preparation/prepared-spawn.ts";
import type { ProjectMemoryAccount } from "../../memory/memory-scope.ts";
import type { ProjectMemorySnapshot, ProjectMemoryStore } from "../../memory/memory-store.ts";
import type { PermissionGovernor } from "../../permissions/governor.ts";
import type { SessionContextExtractor } from "../../sessions/context/model-pass.ts";
import type { SessionKeeper } from "../../sessions/kept/session-keeper.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import type { BrowserHost } from "../../tools/browser.ts";
import type { SessionTools } from "../../tools/session-tools.ts";
import type { ExecutionTraceOptions, ExecutionTraceWriter } from "../../traces/trace-writer.ts";
import type { TurnLog } from "../records/turn-log.ts";
import type { ChildConnectors, ChildRegistry } from "./child-registry.ts";
import type { KeptReader } from "./kept-reader.ts";
import type { ListRemovals } from "./list-removals.ts";
import type { PendingWork } from "./pending-work.ts";
import type { RegistryAccess } from "./registry-access.ts";
import type { AppReferences } from "./sessions/app-references.ts";
import type { LiveSession } from "./sessions/live-session.ts";
import type { Openings } from "./sessions/openings.ts";
import type { ParentMemories } from "./sessions/parent-memories.ts";
import type { ReadHistories } from "./sessions/read-histories.ts";
import type { SessionAuthority } from "./sessions/session-authority.ts";
import type { SessionHolds } from "./sessions/session-holds.ts";
import type { SessionTable } from "./sessions/session-table.ts";
import type { AgentMentions, SubagentAccess } from "./subagent-access.ts";
import type { DeliveryLedger } from "./turns/delivery-ledger.ts";
import type { TurnHooks, TurnRun } from "./turns/turn-run.ts";

/**
 * One engine: what it uses of the rest of the host, what this host offers, and the owners of its state. Each step in
 * the life of a session is a function over it, in a file of its own.
 */
export interface Engine extends EngineServices, EngineOptions, EngineExtensions {
  readonly sink: AgentSink;
  readonly emit: Emit;
  readonly deliveries: DeliveryLedger;
  /** Under which it marks the sessions that it works on, for other programs on the same state. */
  readonly worker: string;
  /** It runs a subagent's conversation for another engine. */
  readonly childOnly: boolean;
  readonly authority: SessionAuthority;
  readonly table: SessionTable;
  readonly holds: SessionHolds;
  readonly children: ChildRegistry;
  readonly openings: Openings;
  readonly keptReader: KeptReader;
  readonly histories: ReadHistories;
  readonly apps: AppReferences;
  readonly parents: ParentMemories;
  /** Snapshots of the working tree that are being taken or noted. */
  readonly snapshots: PendingWork;
  readonly removals: ListRemovals;
  sessionsChanged(): void;
}

/** Reports an event under a session's or a draft's key; without a turn it belongs to the session. Never throws. */
export type Emit = (key: string, event: AgentEvent, turnId?: string) => void;

/** What the engine uses of the rest of the host; each has its default, so that a test replaces only what it plays. */
export interface EngineServices {
  registry: RegistryAccess;
  turns: TurnLog;
  memoryStore: ProjectMemoryStore;
  startChild: StartChild;
  prepareSpawn(
    preferred: string | undefined,
    options: { cwd: string; permissionMode: PermissionMode; readOnly: boolean },
  ): Promise<PreparedHarnessSpawn>;
  snapshotSpawn(prepared: HarnessSpawn): HarnessSpawn;
  writeSystemPrompt(prepared: HarnessSpawn, text: string): HarnessSpawn;
  discardSpawn(prepared: HarnessSpawn): void;
  loadInstructions(cwd: string): Promise<string>;
  resolveModel(selector: string): Promise<string>;
  resolveModelSelection(selector: string): Promise<HarnessModelSelection>;
  captureCheckpoint(cwd: string, sessionId: string, label: string): Promise<CapturedCheckpoint | null>;
  dropCheckpoints(cwd: string, sessionId: string, mainGitDir?: string): Promise<void>;
  moveCheckpoints(cwd: string, from: string, to: string): Promise<void>;
  copyCheckpoints(cwd: string, from: string, to: string): Promise<void>;
  recordRecentDir(folder: string): unknown;
  /** Deletes the conversation that the entry names, with what was kept of its words. */
  removeConversation(entry: SessionRegistryEntry): unknown;
  /** Answers nothing while recording is off. */
  openTraceWriter(options: ExecutionTraceOptions): ExecutionTraceWriter | undefined;
  contextExtractorFor: ContextExtractorFor;
}

/** What carries out the tools that not every host has. The agent is offered what is there. */
export interface AgentTools {
  browser?: BrowserHost;
  connectors?: AgentConnectors;
}

/** How an agent reaches the person's connectors. */
export interface AgentConnectors {
  readonly spawn: SpawnConnectors;
  readonly restrict: RestrictConnectors;
  names(): readonly string[];
}

/** What only some hosts offer. Whatever is absent isn't there for the agent. */
export interface EngineOptions extends AgentTools {
  /** Without a reader no session is tied to an account. */
  projectMemoryAccount?: () => ProjectMemoryAccount | undefined;
  /** Settles once the account of an earlier run is confirmed, or can't be now. Never fails. */
  confirmAccount?: (() => Promise<unknown>) | undefined;
  /** Without one no rules are stored and every ask is a card. */
  governor?: PermissionGovernor;
  /** Asked to prepare before a conversation gets another id; whoever drives the engine tells them the rest. */
  keepers?: readonly SessionKeeper[];
  sessionTools?: readonly SessionTools[];
  mcpApps?: boolean;
  restrictConnectors?: RestrictConnectors;
  connectorNames?: () => readonly string[];
  extend?(engine: Engine): EngineExtensions;
  /** Set in an engine that runs a subagent's conversation for another engine. */
  parent?: ParentEngine;
}

/** What works with the insides of the engine, and so is made with it. */
export interface EngineExtensions {
  findHooks?: FindHooks;
  deliveries?: DeliveryLedger;
  subagents?: SubagentAccess;
  mentions?: AgentMentions;
}

/** What the engine of a subagent's conversation needs of the one that runs the parent session. */
export interface ParentEngine {
  memory(parentSessionId: string): ProjectMemorySnapshot | null;
  /** Counts the files as written by the parent's turn. */
  filesWritten(parentSessionId: string, parentTurnId: string, paths: readonly string[]): void;
}

/** The lifecycle hooks of the session's folder, and what was wrong with those that were refused. */
export type FindHooks = (
  session: LiveSession,
  run: TurnRun,
) => Promise<{ hooks: TurnHooks | undefined; diagnostics: string[] }>;

/** Starts the connectors that a child may use; without an allowlist every enabled one. */
export type RestrictConnectors = (
  mcpFile: string,
  allowlist: readonly string[] | undefined,
  cwd: string,
  signal: AbortSignal,
  options: { apps: boolean },
) => Promise<ChildConnectors>;

export type StartChild = (
  cwd: string,
  mode: AgentMode,
  permissionMode: PermissionMode,
  prepared: HarnessSpawn,
  onFrame: (frame: HarnessEventFrame) => void,
  onExit: (reason: string) => void,
  signal: AbortSignal,
) => Promise<HarnessChild>;

/** Makes what condenses a history by the caller's own model. */
type ContextExtractorFor = (model: string, choice: ModelChoice | undefined) => SessionContextExtractor;
