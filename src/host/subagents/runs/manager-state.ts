import { randomUUID } from "node:crypto";
import type {
  PermissionRequest,
  QuestionRequest,
} from "../../../shared/interactions/interaction-requests.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import type { SubagentDiscovery, SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import type {
  SubagentRun,
  SubagentRunPolicy,
  WorkflowChildTag,
} from "../../../shared/subagents/subagent-run.ts";
import type {
  AgentHarness,
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  SubagentChildPolicy,
} from "../../harness/agent-harness.ts";
import type { PreparedHarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { WorkflowManager } from "../../workflows/workflow-manager.ts";
import { discoverSubagents } from "../definitions/discovery.ts";
import { loadAgentInstructions } from "../instruction-files.ts";
import { type OwnerTest, subagentOwnerAlive } from "./records/owner-alive.ts";
import { SubagentRunStore } from "./records/run-store.ts";

/** What runs the conversations of one subagent. */
export interface SubagentChildHarness
  extends Pick<
    AgentHarness,
    | "start"
    | "timeline"
    | "replyQuestion"
    | "rejectQuestion"
    | "replyPermission"
    | "rejectPermission"
    | "close"
    | "dispose"
  > {
  resumeChild?(options: AgentStartOptions): Promise<AgentStartResult>;
  steerChild?(
    sessionId: string,
    message: string,
    policy: SubagentChildPolicy,
    signal?: AbortSignal,
  ): Promise<{ accepted: boolean }>;
}

/** A background result on its way to the parent conversation. */
export interface SubagentResultDelivery {
  run: SubagentRun;
  prompt: string;
  /** False once the result may no longer be delivered. */
  isAuthorized(): boolean;
}

export interface SubagentDeliveryReceipt {
  /** The parent's stored conversation holds the result. */
  accepted: boolean;
  turnId?: string;
  /** The parent was given the result, but has not stored it yet. */
  pending?: true;
  error?: string;
}

export interface SubagentManagerOptions {
  /** A harness that runs children only, and reports to `sink`. */
  createChild(sink: AgentSink): SubagentChildHarness;
  /** Events for the parent's conversation. */
  onEvent(parentSessionId: string, event: AgentEvent, parentTurnId: string): void;
  parentExists?(sessionId: string): boolean;
  getParentUsage?(sessionId: string): TokenUsage | undefined;
  /** May be called again for the same result, and must not place it twice. */
  deliver?(delivery: SubagentResultDelivery): Promise<SubagentDeliveryReceipt>;
  store?: SubagentRunStore;
  ownerAlive?: OwnerTest;
  discover?(cwd: string): Promise<SubagentDiscovery>;
  loadInstructions?(cwd: string): Promise<string>;
  /** Tells whether a workflow's folder has changed. */
  workspaceFingerprint?(cwd: string): Promise<string>;
}

/** A parent's turn, as its subagents start from it. */
export interface SubagentParent extends SubagentRunPolicy {
  sessionId: string;
  turnId: string;
  definitions: SubagentInfo[];
  instructions: string;
  preparedSpawn?: PreparedHarnessSpawn;
}

/** A question or an approval of a child, as its parent shows it. */
export type ChildInteraction = { childRequestId: string } & (
  | { kind: "question"; request: QuestionRequest }
  | { kind: "permission"; request: PermissionRequest }
);

/** A run that this manager drives. */
export interface LiveSubagentRun {
  run: SubagentRun;
  readonly parent: SubagentParent;
  /** The record as the run left it. */
  readonly done: Deferred<SubagentRun>;
  /** The child has its assignment, or the run is over. */
  readonly ready: Deferred<void>;
  /** The last message on its way to the child; the next one waits for it. */
  messages: Promise<unknown>;
  pendingMessages: number;
  /** For workflow steps: false once the workflow may go no further. */
  readonly authorized: (() => boolean) | undefined;
  /** What the child has said, by message. */
  readonly parts: Map<string, string>;
  readonly countedParts: Set<string>;
  /** By the id under which the parent shows them. */
  readonly interactions: Map<string, ChildInteraction>;
  settled: boolean;
  /** Changes that its record does not have yet. */
  unstored: Partial<SubagentRun> | undefined;
  harness: SubagentChildHarness | undefined;
  timeout: NodeJS.Timeout | undefined;
  /** For workflow steps: the last message whole, or "too large". */
  finalResponse: { text: string; tooLarge: boolean } | undefined;
}

export interface WorkflowChild {
  childId: string;
  tag: WorkflowChildTag;
  authorized(): boolean;
}

/** What the functions beside this file share: everything that one manager knows. */
export interface ManagerState {
  readonly options: SubagentManagerOptions;
  readonly store: SubagentRunStore;
  /** Tells this manager from every other one, also in this process. */
  readonly ownerId: string;
  readonly ownerAlive: OwnerTest;
  discover(cwd: string): Promise<SubagentDiscovery>;
  loadInstructions(cwd: string): Promise<string>;
  /** The last turn of each parent that may delegate. */
  readonly parents: Map<string, SubagentParent>;
  /** What each run was started from, for those that go on with its conversation. */
  readonly captured: Map<string, SubagentParent>;
  readonly live: Map<string, LiveSubagentRun>;
  /** Parents whose turn was cancelled, until their next one. */
  readonly stoppedParents: Set<string>;
  readonly deletedParents: Set<string>;
  /** The delivery in progress to each parent. */
  readonly delivering: Map<string, Promise<void>>;
  readonly deliveryRetries: Map<string, NodeJS.Timeout>;
  readonly deliveryFailures: Map<string, { attempts: number; message: string }>;
  /** Results that could not be delivered and wait for the person's next message. */
  readonly blockedDeliveries: Set<string>;
  readonly workflows: LazyWorkflows;
  disposed: boolean;
}

interface LazyWorkflows {
  existing: WorkflowManager | undefined;
  obtain(): WorkflowManager;
}

export function newManagerState(
  options: SubagentManagerOptions,
  createWorkflows: (manager: ManagerState) => WorkflowManager,
): ManagerState {
  const workflows: LazyWorkflows = {
    existing: undefined,
    obtain() {
      this.existing ??= createWorkflows(manager);
      return this.existing;
    },
  };
  const manager: ManagerState = {
    options,
    store: options.store ?? new SubagentRunStore(),
    ownerId: randomUUID(),
    ownerAlive: options.ownerAlive ?? subagentOwnerAlive,
    discover: options.discover ?? discoverSubagents,
    loadInstructions: options.loadInstructions ?? loadAgentInstructions,
    parents: new Map(),
    captured: new Map(),
    live: new Map(),
    stoppedParents: new Set(),
    deletedParents: new Set(),
    delivering: new Map(),
    deliveryRetries: new Map(),
    deliveryFailures: new Map(),
    blockedDeliveries: new Set(),
    workflows,
    disposed: false,
  };
  return manager;
}

/** Whether the record is one that this manager drives. */
export const isOwn = ({ ownerId }: ManagerState, run: Pick<SubagentRun, "ownerId" | "ownerPid">) =>
  run.ownerId === ownerId && run.ownerPid === process.pid;

interface Deferred<Value> {
  readonly promise: Promise<Value>;
  resolve(value: Value): void;
}

export function deferred<Value>(): Deferred<Value> {
  let resolve = (_value: Value) => {};
  const promise = new Promise<Value>((settle) => {
    resolve = settle;
  });
  return { promise, resolve: (value) => resolve(value) };
}
