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
import type { PreparedHarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type {
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  SessionRunner,
  SubagentChildPolicy,
} from "../../runners/session-runner.ts";
import type { CalmNews } from "../../streams/pace.ts";
import type { Deferred } from "../../waiting/deferred.ts";
import type { WorkflowManager } from "../../workflows/workflow-manager.ts";
import { discoverSubagents } from "../definitions/discovery.ts";
import { loadAgentInstructions } from "../instruction-files.ts";
import type { ChildAnswer } from "./life/child-answer.ts";
import type { WorkTime } from "./life/work-time.ts";
import { type OwnerTest, subagentOwnerAlive } from "./records/owner-alive.ts";
import { SubagentRunStore } from "./records/run-store.ts";

/** The part of a harness that is needed to run a subagent's conversations. */
export interface SubagentRunner
  extends Pick<
    SessionRunner,
    | "start"
    | "timeline"
    | "replyQuestion"
    | "rejectQuestion"
    | "replyPermission"
    | "rejectPermission"
    | "cancel"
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

/** A background result to deliver to the parent's conversation. */
export interface SubagentResultDelivery {
  run: SubagentRun;
  prompt: string;
  /** False once the result may no longer be delivered. */
  isAuthorized(): boolean;
}

export interface SubagentDeliveryReceipt {
  /** The parent's stored conversation contains the result. */
  accepted: boolean;
  turnId?: string;
  /** The parent has received the result, but hasn't stored it yet. */
  pending?: true;
  error?: string;
}

export interface SubagentManagerOptions {
  /** Creates a harness that runs only children and reports to `sink`. */
  createChild(sink: AgentSink): SubagentRunner;
  /** Receives the events for the parent's conversation. */
  onEvent(parentSessionId: string, event: AgentEvent, parentTurnId: string): void;
  parentExists?(sessionId: string): boolean;
  /** The session's title in the sidebar. */
  parentTitle?(sessionId: string): string | undefined;
  getParentUsage?(sessionId: string): TokenUsage | undefined;
  /** May be called again for the same result, which must then not be inserted twice. */
  deliver?(delivery: SubagentResultDelivery): Promise<SubagentDeliveryReceipt>;
  store?: SubagentRunStore;
  ownerAlive?: OwnerTest;
  discover?(cwd: string): Promise<SubagentDiscovery>;
  loadInstructions?(cwd: string): Promise<string>;
  /** Returns a value that changes whenever a workflow's folder does. */
  workspaceFingerprint?(cwd: string): Promise<string>;
}

/** The data of a parent's turn that its subagents start with. */
export interface SubagentParent extends SubagentRunPolicy {
  sessionId: string;
  turnId: string;
  definitions: SubagentInfo[];
  instructions: string;
  preparedSpawn?: PreparedHarnessSpawn;
}

/** A question or an approval of a child, as the parent shows it. */
export type ChildInteraction = { childRequestId: string } & (
  | { kind: "question"; request: QuestionRequest }
  | { kind: "permission"; request: PermissionRequest }
);

/** A run that this manager executes. */
export interface LiveSubagentRun {
  run: SubagentRun;
  readonly parent: SubagentParent;
  /** Settles with the record of the ended run. */
  readonly done: Deferred<SubagentRun>;
  /** The signals of the calls with which the parent's agent waits for the end. */
  readonly waits: Set<AbortSignal>;
  /** Settles when the child has its assignment, or the run is over. */
  readonly ready: Deferred<void>;
  /** The last message being sent to the child; the next one waits for it. */
  messages: Promise<unknown>;
  pendingMessages: number;
  /** For workflow steps: returns false once the workflow may not go on. */
  readonly authorized: (() => boolean) | undefined;
  readonly answer: ChildAnswer;
  readonly countedParts: Set<string>;
  /** By the id under which the parent shows them. */
  readonly interactions: Map<string, ChildInteraction>;
  settled: boolean;
  /** Tells of the child's steps, of which a model may make thousands at once. */
  readonly steps: CalmNews;
  /** Changes that are not stored yet. */
  unstored: Partial<SubagentRun> | undefined;
  harness: SubagentRunner | undefined;
  /** Set once the child is being ended; settles when its process has been killed. */
  gone: Promise<void> | undefined;
  time: WorkTime | undefined;
  /** For workflow steps: the complete last message, or the fact that it is too large. */
  finalResponse: { text: string; tooLarge: boolean } | undefined;
}

export interface WorkflowChild {
  childId: string;
  tag: WorkflowChildTag;
  authorized(): boolean;
}

/** The state of one manager, which the functions in the files next to this one share. */
export interface ManagerState {
  readonly options: SubagentManagerOptions;
  readonly store: SubagentRunStore;
  /** Distinguishes this manager from all others, also from those in the same process. */
  readonly ownerId: string;
  readonly ownerAlive: OwnerTest;
  discover(cwd: string): Promise<SubagentDiscovery>;
  loadInstructions(cwd: string): Promise<string>;
  /** The last turn of each parent that may delegate. */
  readonly parents: Map<string, SubagentParent>;
  /** The turn that each run was started from, for runs that continue its conversation. */
  readonly captured: Map<string, SubagentParent>;
  readonly live: Map<string, LiveSubagentRun>;
  /** Children that have been told to stop but still run, with their runs. */
  readonly stopping: Map<SubagentRunner, LiveSubagentRun>;
  /** Parents whose turn was cancelled, until their next turn. */
  readonly stoppedParents: Set<string>;
  readonly deletedParents: Set<string>;
  /** The delivery in progress for each parent. */
  readonly delivering: Map<string, Promise<void>>;
  readonly deliveryRetries: Map<string, NodeJS.Timeout>;
  readonly deliveryFailures: Map<string, { attempts: number; message: string }>;
  /** Results that could not be delivered and wait for the person's next message. */
  readonly blockedDeliveries: Set<string>;
  readonly workflows: LazyWorkflows;
  /** Runs only while there is work, since an idle program must not wake up the processor. */
  ownershipCheck: NodeJS.Timeout | undefined;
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
    stopping: new Map(),
    stoppedParents: new Set(),
    deletedParents: new Set(),
    delivering: new Map(),
    deliveryRetries: new Map(),
    deliveryFailures: new Map(),
    blockedDeliveries: new Set(),
    workflows,
    ownershipCheck: undefined,
    disposed: false,
  };
  return manager;
}

/** Whether this manager executes the run. */
export const isOwn = ({ ownerId }: ManagerState, run: Pick<SubagentRun, "ownerId" | "ownerPid">) =>
  run.ownerId === ownerId && run.ownerPid === process.pid;
