/*
 * Puts together the operations on subagent runs as one object over a single shared state. Calls
 * that start or continue a run go with a session and a turn id, which are checked against the
 * parent's captured turn, so `captureParent` has to come first. Runs are kept in the store, while
 * live children, deliveries and failures are held in the state. Workflows start their children by
 * the same function as direct calls, and `drain` waits until runs and deliveries have settled.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { PermissionReply, QuestionAnswers } from "../../../shared/interactions/interaction-requests.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import type { KnownEntries } from "../../../shared/timeline/known-entries.ts";
import type { PermissionAnswerOptions } from "../../runners/session-runner.ts";
import type {
  SubagentExecutionMode,
  SubagentMessage,
  SubagentRunRequest,
} from "../../tools/delegation/subagents.ts";
import { WorkflowManager } from "../../workflows/workflow-manager.ts";
import { WorkflowStore } from "../../workflows/workflow-store.ts";
import { startRun } from "./life/admission.ts";
import { messageChild, resumeRun } from "./life/continuation.ts";
import { cancelParent, cancelRun, deleteParent, disposeManager, moveParent } from "./life/stopping.ts";
import { type ManagerState, newManagerState, type SubagentManagerOptions } from "./manager-state.ts";
import {
  canDeliver,
  captureParent,
  continuationParent,
  type ParentTurnCapture,
  parentOf,
} from "./parent-turns.ts";
import { deliverPending, isAwaitingDelivery, resetDeliveryFailures } from "./result-delivery.ts";
import {
  pendingInteractions,
  replyChildPermission,
  replyChildQuestion,
  runDetails,
  waitForRun,
  withChildUsage,
} from "./run-queries.ts";

/**
 * Milliseconds between two passes of `drain`.
 */
const DRAIN_MS = 25;

export type SubagentManager = ReturnType<typeof createSubagentManager>;

/** Runs the subagents of one engine's sessions. Each operation is a function on the shared state, in its own file. */
export function createSubagentManager(options: SubagentManagerOptions) {
  // `createWorkflows` is handed over as a function, so the workflow manager can be built from the
  // finished state on first use.
  const manager = newManagerState(options, createWorkflows);
  // Settles runs whose owner is gone before a caller can list them or start new ones. `ownerAlive`
  // spares those that another living process still works on.
  manager.store.recover(manager.ownerAlive);
  const { store } = manager;
  return {
    captureParent: (turn: ParentTurnCapture) => captureParent(manager, turn),
    /** The subagents that a turn in this folder would have now. */
    definitionsIn: async (cwd: string): Promise<SubagentInfo[]> => (await manager.discover(cwd)).resolved,
    // A copy, so a caller that changes it doesn't alter the rights captured for the turn.
    definitions: (sessionId: string): SubagentInfo[] =>
      structuredClone(parentOf(manager, sessionId).definitions),
    // The parent is looked up first, so a cancelled or outdated turn is refused before anything
    // starts. Being async, the method turns an exception of that lookup into a rejected promise.
    run: async (sessionId: string, request: SubagentRunRequest, turnId: string, signal?: AbortSignal) =>
      startRun(manager, continuationParent(manager, sessionId, turnId, signal), request, signal),
    sendMessage: (sessionId: string, message: SubagentMessage, turnId: string, signal?: AbortSignal) =>
      messageChild(manager, { sessionId, turnId, signal }, message),
    resume: (
      sessionId: string,
      request: SubagentMessage & { mode?: SubagentExecutionMode },
      turnId: string,
      signal?: AbortSignal,
    ) => resumeRun(manager, { sessionId, turnId, signal }, request),

    // Reads the store rather than the live children, so runs that have ended are listed too.
    list: (sessionId: string) => store.list(sessionId),
    wait: (sessionId: string, runId: string, signal: AbortSignal) =>
      waitForRun(manager, sessionId, runId, signal),
    details: (sessionId: string, runId: string, known?: KnownEntries) =>
      runDetails(manager, sessionId, runId, known),
    withUsage: (sessionId: string, usage: TokenUsage) => withChildUsage(manager, sessionId, usage),

    pendingInteractions: (sessionId: string) => pendingInteractions(manager, sessionId),
    replyQuestion: (sessionId: string, requestId: string, answers: QuestionAnswers) =>
      replyChildQuestion(manager, sessionId, requestId, answers),
    // Refusing takes the same way as answering, with "reject" in place of the answers.
    rejectQuestion: (sessionId: string, requestId: string) =>
      replyChildQuestion(manager, sessionId, requestId, "reject"),
    replyPermission: (
      sessionId: string,
      requestId: string,
      reply: PermissionReply,
      answer: PermissionAnswerOptions = {},
    ) => replyChildPermission(manager, sessionId, requestId, reply, answer),
    rejectPermission: (sessionId: string, requestId: string, answer: PermissionAnswerOptions = {}) =>
      replyChildPermission(manager, sessionId, requestId, "reject", answer),

    resetDeliveryFailures: (sessionId: string) => resetDeliveryFailures(manager, sessionId),
    deliverPending: (sessionId: string) => deliverPending(manager, sessionId),
    drain: () => drain(manager),

    cancel: (sessionId: string, runId: string) => cancelRun(manager, sessionId, runId),
    cancelParent: (sessionId: string) => cancelParent(manager, sessionId),
    deleteParent: (sessionId: string) => deleteParent(manager, sessionId),
    // `end` is a time that parts the runs: those created before it go to the session `to`, those
    // created at or after it are dropped.
    moveParent: (sessionId: string, to: string, end: number) => moveParent(manager, sessionId, to, end),
    /** Created when first needed. */
    workflows: () => manager.workflows.obtain(),
    dispose: () => disposeManager(manager),
  };
}

/**
 * Shares the store's folder, the owner id and the check for living owners with the runs, so both
 * judge by the same rule whether an owner is gone.
 */
function createWorkflows(manager: ManagerState): WorkflowManager {
  const { store, ownerId, ownerAlive, options } = manager;
  return new WorkflowManager({
    store: new WorkflowStore(store.storageRoot(), options.parentTitle),
    ownerId,
    ownerAlive,
    ...(options.workspaceFingerprint && { fingerprint: options.workspaceFingerprint }),
    // Resolved anew whenever a workflow asks, so a turn that was cancelled meanwhile is refused
    // for its further steps as well.
    parent: (sessionId, turnId, signal) => continuationParent(manager, sessionId, turnId, signal),
    // Goes through the same admission as a direct run, so a workflow's children compete for the
    // same places. `child` is the extra argument that direct runs leave out.
    runChild: (parent, request, child, signal) => startRun(manager, parent, request, signal, child),
  });
}

/** Settles when no subagent is running and every result was delivered; rejects when one can't be. */
async function drain(manager: ManagerState): Promise<void> {
  // These names refer to the state's own collections, so each pass of the loop sees what was added
  // or removed during the waits.
  const { live, parents, delivering, blockedDeliveries, deliveryFailures, store } = manager;
  // A manager that is disposed meanwhile ends the wait without an error.
  while (!manager.disposed) {
    // Covers the runs that are live at this moment. One that starts during the wait is caught by
    // the size check below and awaited in the next pass.
    await Promise.all([...live.values()].map(({ done }) => done.promise));
    // Parents that can't take a delivery now are left out, so their results don't hold up the end.
    const reachable = [...parents.keys()].filter((id) => canDeliver(manager, id));
    for (const id of reachable) await deliverPending(manager, id);
    // Also waits for deliveries that were begun elsewhere and are still under way.
    await Promise.all(delivering.values());
    const waiting = reachable
      .flatMap((id) => store.list(id))
      .filter((run) => isAwaitingDelivery(manager, run));
    const blocked = waiting.find(({ id }) => blockedDeliveries.has(id));
    // A blocked result isn't tried again by itself, so without this the loop would go round for
    // good. The message is that of the last recorded failure.
    if (blocked) throw new Error(deliveryFailures.get(blocked.id)?.message);
    // With no `deliver` option nothing can take the results, so waiting ones don't count and the
    // end of the runs is enough.
    if (live.size === 0 && (!manager.options.deliver || waiting.length === 0)) return;
    // Gives other work a chance to run between passes, where the awaits above may have nothing to
    // wait for.
    await delay(DRAIN_MS);
  }
}
