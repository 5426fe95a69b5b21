import type { ModelChoice } from "../../../shared/models/model-choice.ts";
import type { AgentEvent, UnsentRequest } from "../../../shared/protocol/agent-events.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { CapturedCheckpoint } from "../../git/checkpoints/checkpoint-capture.ts";
import type { Purpose } from "../../git/checkpoints/working-tree.ts";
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
import type { AgentSink } from "../../runners/session-runner.ts";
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
import type { TurnWork } from "./turns/turn-work.ts";

/**
 * One engine: what it uses of the rest of the host, what this host offers, and the owners of its state. Each step in
 * the life of a session is a function over it, in a file of its own.
 */
export interface Engine extends EngineServices, EngineOptions, EngineExtensions {
  readonly sink: AgentSink;
  readonly emit: Emit;
  readonly deliveries: DeliveryLedger;
  /** Marks the sessions that this engine works on, for other programs with the same state. */
  readonly worker: string;
  /** The engine runs subagents' conversations for another engine. */
  readonly childOnly: boolean;
  readonly authority: SessionAuthority;
  readonly table: SessionTable;
  /** This engine and those that run its subagents or their parents: a permission given in one holds in all. */
  readonly family: Set<Engine>;
  readonly holds: SessionHolds;
  readonly children: ChildRegistry;
  readonly openings: Openings;
  readonly keptReader: KeptReader;
  readonly histories: ReadHistories;
  readonly apps: AppReferences;
  readonly parents: ParentMemories;
  /** Snapshots of the working tree that are being taken or noted. */
  readonly snapshots: PendingWork;
  /** The work of subagents while their parent's session has no turn; it is added to the next turn. */
  readonly workBetween: Map<string, TurnWork>;
  /** The work of turns that are over, until their last snapshot is recorded, with the ids of their sessions. */
  readonly workEnded: Map<TurnWork, string>;
  /** By session: forgets the unsent messages of an earlier run that a page is just taking back. */
  readonly leftBehind: Map<string, () => void>;
  /** By session: what went back to the console, until a page has surely stored it. */
  readonly returned: Map<string, UnsentRequest[]>;
  readonly removals: ListRemovals;
  sessionsChanged(): void;
}

/**
 * Reports an event under the key of a session or draft; without a turn it is about the session itself. Never throws.
 */
export type Emit = (key: string, event: AgentEvent, turnId?: string) => void;

/**
 * The services of the host that the engine uses. Each has a default, so a test replaces only those that it simulates.
 */
export interface EngineServices {
  registry: RegistryAccess;
  turns: TurnLog;
  memoryStore: ProjectMemoryStore;
  startChild: StartChild;
  prepareSpawn(
    preferred: string | undefined,
    options: { cwd: string; permissionMode: PermissionMode; readOnly: boolean },
  ): Promise<PreparedHarnessSpawn>;
  /** The models and connectors that a child gets when it starts, as a text; undefined when they can't be read. */
  configuration(): string | undefined;
  snapshotSpawn(prepared: HarnessSpawn): HarnessSpawn;
  writeSystemPrompt(prepared: HarnessSpawn, text: string): HarnessSpawn;
  discardSpawn(prepared: HarnessSpawn): void;
  loadInstructions(cwd: string): Promise<string>;
  resolveModel(selector: string): Promise<string>;
  resolveModelSelection(selector: string): Promise<HarnessModelSelection>;
  prepareCheckpoint(cwd: string): Promise<boolean>;
  captureCheckpoint(
    cwd: string,
    sessionId: string,
    label: string,
    purpose?: Purpose,
  ): Promise<CapturedCheckpoint | null>;
  dropCheckpoints(cwd: string, sessionId: string, mainGitDir?: string): Promise<void>;
  moveCheckpoints(cwd: string, from: string, to: string): Promise<void>;
  copyCheckpoints(cwd: string, from: string, to: string): Promise<void>;
  recordRecentDir(folder: string): unknown;
  /** Deletes the conversation that the entry names, and the texts extracted from it. */
  removeConversation(entry: SessionRegistryEntry): unknown;
  /** Undefined while recording is off. */
  openTraceWriter(options: ExecutionTraceOptions): ExecutionTraceWriter | undefined;
  contextExtractorFor: ContextExtractorFor;
}

/** The executors of tools that not every host has. The agent is offered those that are set. */
export interface AgentTools {
  browser?: BrowserHost;
  connectors?: AgentConnectors;
}

/** The agent's access to the person's connectors. */
export interface AgentConnectors {
  readonly spawn: SpawnConnectors;
  readonly restrict: RestrictConnectors;
  names(): readonly string[];
  /** The names, as the agent calls them, of all tools that are known. */
  toolNames(): readonly string[];
  /** Those that show the person a view. */
  toolsWithViews(): ReadonlySet<string>;
}

/** What only some hosts have. The agent does without the options that are absent. */
export interface EngineOptions extends AgentTools {
  /** Reads the signed-in account; if absent, no session belongs to an account. */
  projectMemoryAccount?: () => ProjectMemoryAccount | undefined;
  /** Settles once the account of the last run is confirmed or can't be confirmed now. Never fails. */
  confirmAccount?: (() => Promise<unknown>) | undefined;
  /** Applies stored permission rules; if absent, every request becomes a card. */
  governor?: PermissionGovernor;
  /**
   * Called before a conversation gets another id, to prepare for it; the caller of the engine tells them of the
   * change itself.
   */
  keepers?: readonly SessionKeeper[];
  sessionTools?: readonly SessionTools[];
  mcpApps?: boolean;
  restrictConnectors?: RestrictConnectors;
  connectorNames?: () => readonly string[];
  connectorTools?: () => readonly string[];
  toolsWithViews?: () => ReadonlySet<string>;
  extend?(engine: Engine): EngineExtensions;
  /** Set in an engine that runs a subagent's conversation for another engine. */
  parent?: ParentEngine;
}

/** Extensions that need the finished engine, so they are created together with it. */
export interface EngineExtensions {
  findHooks?: FindHooks;
  deliveries?: DeliveryLedger;
  subagents?: SubagentAccess;
  mentions?: AgentMentions;
}

/** What the engine of a subagent's conversation needs from the engine that runs the parent's session. */
export interface ParentEngine {
  memory(parentSessionId: string): ProjectMemorySnapshot | null;
  readonly family: Set<Engine>;
  /** The record of the parent's present work, to which a subagent's work is added. */
  work(parentSessionId: string): TurnWork;
}

/** The lifecycle hooks for the session's folder, and why others were refused. */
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

/** Creates an extractor that summarises a history with the caller's own model. */
type ContextExtractorFor = (model: string, choice: ModelChoice | undefined) => SessionContextExtractor;
