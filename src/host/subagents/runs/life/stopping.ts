import { isSubagentRunTerminal } from "../../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { log } from "../../../diagnostics/log.ts";
import { isOwn, type LiveSubagentRun, type ManagerState } from "../manager-state.ts";
import { isGone } from "../parent-turns.ts";
import { ownerExited } from "../records/run-store.ts";
import { ownedRun, readerOf } from "../run-queries.ts";
import { hostScheduler } from "./child-scheduler.ts";
import { endChild, finishRun, publishRun, storeEndLater } from "./run-end.ts";

export async function cancelRun(
  manager: ManagerState,
  parentSessionId: string,
  runId: string,
): Promise<void> {
  cancelOwned(manager, ownedRun(manager, parentSessionId, runId));
}

/**
 * Ends all that the parent's turns have started, and drops results that did not reach it yet. Settles when the
 * subagents' commands have stopped too.
 */
export async function cancelParent(manager: ManagerState, parentSessionId: string): Promise<void> {
  manager.stoppedParents.add(parentSessionId);
  const failures: unknown[] = [];
  try {
    manager.workflows.obtain().cancelParent(parentSessionId);
  } catch (error) {
    failures.push(error);
  }
  for (const run of manager.store.list(parentSessionId)) {
    if (withoutDelivery(run)) manager.store.update(run.id, withoutDelivery);
    cancelOwned(manager, run);
  }
  const ending = [...manager.stopping.values()].filter(({ run }) => run.parentSessionId === parentSessionId);
  await Promise.all(ending.map(({ gone }) => gone));
  if (failures.length > 0) throw failures[0];
}

/**
 * Moves the parent's runs to its new id when the conversation restarts from an earlier point. Runs started before
 * that point move along; the others end.
 */
export async function moveParent(
  manager: ManagerState,
  parentSessionId: string,
  to: string,
  end: number,
): Promise<void> {
  try {
    manager.workflows.obtain().moveParent(parentSessionId, to, end);
  } catch (error) {
    log("subagents", "Could not hand on the workflows of a session:", errorMessage(error));
  }
  manager.store.moveParent(parentSessionId, to, end);
  for (const live of manager.live.values()) {
    const { run, interactions } = live;
    if (run.parentSessionId !== parentSessionId || run.createdAt >= end) continue;
    live.run = { ...run, parentSessionId: to };
    for (const { request } of interactions.values()) request.sessionID = to;
    publishRun(manager, live.run);
  }
  await deleteParent(manager, parentSessionId, manager.store.list(to));
}

/** Ends and deletes the runs of a deleted parent session, with their conversations except those that `others` use. */
export async function deleteParent(
  manager: ManagerState,
  parentSessionId: string,
  others: readonly SubagentRun[] = [],
): Promise<void> {
  manager.deletedParents.add(parentSessionId);
  await cancelParent(manager, parentSessionId).catch((error) =>
    // Only log this: otherwise one damaged workflow file would keep every session from being deleted.
    log("subagents", "Could not cancel the work of a deleted session:", errorMessage(error)),
  );
  const runs = manager.store.list(parentSessionId);
  const isKept = (id: string) => others.some(({ childSessionId }) => childSessionId === id);
  const conversations = new Set(runs.flatMap(({ childSessionId: id }) => (id && !isKept(id) ? id : [])));
  const reader = conversations.size > 0 ? readerOf(manager) : undefined;
  try {
    const closed = await Promise.allSettled([...conversations].map((id) => reader?.close(id)));
    for (const end of closed) if (end.status === "rejected") throw end.reason;
  } finally {
    reader?.dispose();
    manager.store.deleteParent(parentSessionId);
    deleteWorkflows(manager, parentSessionId);
    manager.parents.delete(parentSessionId);
    for (const { id } of runs) manager.captured.delete(id);
  }
}

const OWNERSHIP_MS = 250;

/** Checks the ownership of all runs again and again, until the last one has ended. */
export function watchOwnership(manager: ManagerState): void {
  manager.ownershipCheck ??= setInterval(() => {
    checkOwnership(manager);
    if (manager.live.size > 0 || manager.workflows.existing?.isActive()) return;
    clearInterval(manager.ownershipCheck);
    manager.ownershipCheck = undefined;
  }, OWNERSHIP_MS).unref();
}

/** Ends runs that another process has stopped or taken over, which it does by changing their records. */
export function checkOwnership(manager: ManagerState): void {
  manager.workflows.existing?.checkOwnership();
  for (const live of [...manager.live.values()]) {
    if (live.settled) continue;
    try {
      if (!isStillOurs(manager, live)) stopLive(manager, live);
    } catch (error) {
      abandon(manager, live, error);
    }
  }
}

export function disposeManager(manager: ManagerState): void {
  if (manager.disposed) return;
  manager.disposed = true;
  clearInterval(manager.ownershipCheck);
  manager.workflows.existing?.dispose();
  for (const timer of manager.deliveryRetries.values()) clearTimeout(timer);
  manager.deliveryRetries.clear();
  for (const live of [...manager.live.values()]) stopLive(manager, live, ownerExited());
  for (const harness of manager.stopping.keys()) void harness.dispose();
  manager.stopping.clear();
  manager.parents.clear();
  manager.captured.clear();
}

function deleteWorkflows(manager: ManagerState, parentSessionId: string): void {
  try {
    manager.workflows.obtain().deleteParent(parentSessionId);
  } catch (error) {
    log("subagents", "Could not delete the workflows of a session:", errorMessage(error));
  }
}

function cancelOwned(manager: ManagerState, run: SubagentRun): void {
  if (isSubagentRunTerminal(run.status)) return;
  const live = manager.live.get(run.id);
  if (live) {
    stopLive(manager, live);
    return;
  }
  // The process that runs it will see the change in the record, but only tells its own pages.
  const stored = manager.store.update(run.id, cancelled);
  if (stored) publishRun(manager, stored);
}

function cancelled(run: SubagentRun): SubagentRun | undefined {
  if (isSubagentRunTerminal(run.status)) return undefined;
  const now = Date.now();
  const delivery = { ...run.delivery, state: "suppressed" } as const;
  return { ...run, status: "cancelled", finishedAt: now, updatedAt: now, delivery };
}

function withoutDelivery(run: SubagentRun): SubagentRun | undefined {
  const { delivery } = run;
  if (delivery.state !== "pending" && delivery.state !== "delivering") return undefined;
  return { ...run, updatedAt: Date.now(), delivery: { ...delivery, state: "suppressed" } };
}

/** `reason`: why, unless somebody wanted it. */
function stopLive(manager: ManagerState, live: LiveSubagentRun, reason?: string): void {
  hostScheduler.remove(live.run.id);
  finishRun(manager, live, "cancelled", reason);
  void endChild(manager, live);
}

function isStillOurs(manager: ManagerState, { run, authorized }: LiveSubagentRun): boolean {
  const stored = manager.store.read(run.id);
  return (
    stored !== undefined &&
    authorized?.() !== false &&
    isOwn(manager, stored) &&
    !isSubagentRunTerminal(stored.status) &&
    !isGone(manager, run.parentSessionId)
  );
}

/** Gives up a run whose record can't be read, so that callers waiting for it can go on. */
function abandon(manager: ManagerState, live: LiveSubagentRun, reason: unknown): void {
  hostScheduler.remove(live.run.id);
  live.settled = true;
  live.ready.resolve();
  const delivery = { ...live.run.delivery, state: "suppressed" } as const;
  live.run = { ...live.run, status: "cancelled", finishedAt: Date.now(), delivery };
  live.done.resolve(structuredClone(live.run));
  manager.live.delete(live.run.id);
  storeEndLater(manager, live.run, reason);
  void endChild(manager, live);
}
