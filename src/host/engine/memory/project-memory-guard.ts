import { memoryOwner, memoryOwners, resolveMemoryScope } from "../../memory/memory-scope.ts";
import type { ProjectMemorySnapshot } from "../../memory/memory-store.ts";
import type { SubagentChildPolicy } from "../../runners/session-runner.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { cancelChildRuns, stopChild } from "../children/child-exit.ts";
import { ACCOUNT_WAIT_MS } from "../limits.ts";
import { projectMemoryChangedMessage, projectMemoryOwnershipMessage } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { finishTurn } from "../turn/finish-turn.ts";

const REFRESH_MS = 1_000;
/** For this long a session's scope is not compared again, since there are hundreds of frames a second. */
const FRAME_SCOPE_MS = 250;

// Ties sessions to the preferences that a person approved for a project under one account. A session that was started
// with them belongs to that account and project for good, and its child is stopped when they change.

/** When a session's scope was last compared with the one that its child was started with. */
const scopeSeen = new WeakMap<LiveSession, number>();

/** Each engine waits for its account only once, since a gateway may not answer at all. */
const confirmations = new WeakMap<Engine, Promise<void>>();

/** Checks regularly for changes of the preferences; answers a function that stops this. */
export function followMemory(engine: Engine): () => void {
  if (!engine.projectMemoryAccount) return () => {};
  const timer = setInterval(() => refreshMemory(engine), REFRESH_MS).unref();
  return () => clearInterval(timer);
}

/** The account is confirmed a moment after the application's start: requests wait for it, to get its preferences. */
export async function accountSettled(engine: Engine): Promise<void> {
  const { projectMemoryAccount, confirmAccount } = engine;
  if (!confirmAccount || projectMemoryAccount?.()) return;
  let confirmed = confirmations.get(engine);
  if (!confirmed) {
    confirmed = orTooLate(confirmAccount());
    confirmations.set(engine, confirmed);
  }
  await confirmed;
}

function orTooLate(confirmed: Promise<unknown>): Promise<void> {
  return new Promise((resolve) => {
    const limit = setTimeout(resolve, ACCOUNT_WAIT_MS).unref();
    void confirmed.finally(() => {
      clearTimeout(limit);
      resolve();
    });
  });
}

/** Whether the session belongs to the signed-in account and its project, or to none. */
export function isAccessible(
  engine: Engine,
  entry: SessionRegistryEntry,
  ownersIn = (cwd: string) => ownersOf(engine, cwd),
): boolean {
  const owner = ownerOf(entry);
  if (owner === undefined) return true;
  try {
    return typeof owner === "string" && ownersIn(entry.cwd).includes(owner);
  } catch {
    return false;
  }
}

/** The same check for a long list: it reads each folder once, since thousands of sessions are in few folders. */
export function memoryAccessTest(engine: Engine): (entry: SessionRegistryEntry) => boolean {
  const owners = new Map<string, readonly (string | undefined)[]>();
  const ownersIn = (cwd: string) => {
    const known = owners.get(cwd) ?? ownersOf(engine, cwd);
    owners.set(cwd, known);
    return known;
  };
  return (entry) => isAccessible(engine, entry, ownersIn);
}

const ownerOf = ({ projectMemoryScopeId, raw }: SessionRegistryEntry) =>
  projectMemoryScopeId ?? raw?.projectMemoryScopeId;

function ownersOf({ projectMemoryAccount }: Engine, cwd: string): readonly (string | undefined)[] {
  const account = projectMemoryAccount?.();
  return account ? memoryOwners(cwd, account) : [];
}

/** Ties an accessible session to the memory of its folder; false when that can't be stored. It is only tied once. */
export function bindToMemory({ registry }: Engine, sessionId: string, scopeId: string): boolean {
  const entry = registry.getEntry(sessionId);
  const isBound = entry !== undefined && ownerOf(entry) !== undefined;
  return isBound || registry.bindSessionMemoryScope(sessionId, scopeId);
}

/** The id of the memory that a new session in this folder would belong to. */
export function scopeOf(engine: Engine, cwd: string): string | undefined {
  const account = engine.projectMemoryAccount?.();
  return account && memoryOwner(cwd, account);
}

/** Throws when the session is known and not accessible. */
export function checkAccess(engine: Engine, sessionId: string): void {
  const entry = engine.registry.getEntry(sessionId);
  if (entry && !isAccessible(engine, entry)) throw new Error(projectMemoryOwnershipMessage());
}

/** The preferences that apply to a child in this folder now. */
export function readMemory(
  engine: Engine,
  cwd: string,
  sessionId?: string,
  policy?: SubagentChildPolicy,
): ProjectMemorySnapshot | null {
  const { childOnly, parent, memoryStore } = engine;
  if (sessionId !== undefined) checkAccess(engine, sessionId);
  const scope = currentScope(engine, cwd);
  if (!policy && !childOnly) return scope ? memoryStore.snapshot(scope) : null;
  const inherited = policy && parent ? parent.memory(policy.parentSessionId) : null;
  if (inherited && inherited.scopeId !== scope?.id) throw new Error(projectMemoryOwnershipMessage());
  return inherited;
}

/** Ends the session and throws when other preferences apply now than those its child was started with. */
export function assertCurrentMemory(engine: Engine, session: LiveSession): void {
  try {
    const memory = readMemory(engine, session.cwd, session.id, session.subagentChild);
    if (sameProjectMemory(memory, session.projectMemory)) session.projectMemory = memory;
    else if (isBusy(engine, session) && mayGoOn(session.projectMemory, memory)) {
      engine.table.markStale(session.id);
    } else throw new Error(projectMemoryChangedMessage());
  } catch (error) {
    invalidateSession(engine, session);
    throw error;
  }
}

const isBusy = ({ table }: Engine, session: LiveSession) =>
  session.run !== undefined || session.readers > 0 || !table.isCurrent(session);

/**
 * Like `assertCurrentMemory`, but answers false instead of throwing and compares only the scope. Called for each
 * frame of a child.
 */
export function admitsFrame(engine: Engine, session: LiveSession): boolean {
  if (!session.projectMemory) return true;
  const now = performance.now();
  if (now - (scopeSeen.get(session) ?? Number.NEGATIVE_INFINITY) < FRAME_SCOPE_MS) return true;
  try {
    if (currentScope(engine, session.cwd)?.id === session.projectMemory.scopeId) {
      scopeSeen.set(session, now);
      return true;
    }
  } catch {
    // If the folder can't be resolved, the session ends as it does in another folder.
  }
  invalidateSession(engine, session);
  return false;
}

export function invalidateSession(engine: Engine, session: LiveSession): void {
  const { table } = engine;
  if (!table.isCurrent(session)) return;
  forgetParentMemory(engine, session.id);
  cancelChildRuns(engine, session.id);
  session.parts.clear();
  finishTurn(engine, session, "error", projectMemoryChangedMessage());
  table.remove(session);
  stopChild(engine, session.child);
  engine.sessionsChanged();
}

/** Applies changes made by another window or process, and sign-outs. */
export function refreshMemory(engine: Engine): void {
  const { table } = engine;
  for (const session of table.all()) ignoreFailure(() => assertCurrentMemory(engine, session));
  for (const parentId of [...engine.parents.keys()]) {
    if (!table.current(parentId)) ignoreFailure(() => inheritMemory(engine, parentId));
  }
}

export function rememberParentMemory(engine: Engine, session: LiveSession): void {
  engine.parents.set(session.id, {
    cwd: session.cwd,
    snapshot: session.projectMemory,
    permit: engine.authority.permit(session.id),
  });
}

export function forgetParentMemory(engine: Engine, sessionId: string): void {
  engine.parents.delete(sessionId);
}

/** The preferences for a subagent of this parent; throws when they have changed since the parent's last turn. */
export function inheritMemory(engine: Engine, parentId: string): ProjectMemorySnapshot | null {
  try {
    const live = engine.table.current(parentId);
    if (live) {
      assertCurrentMemory(engine, live);
      if (!engine.parents.has(parentId)) rememberParentMemory(engine, live);
    }
    const parent = engine.parents.get(parentId);
    if (!parent) throw new Error(projectMemoryChangedMessage());
    parent.permit.checkOpen();
    const unchanged =
      parent.permit.holds() &&
      engine.registry.getEntry(parentId)?.cwd === parent.cwd &&
      mayGoOn(parent.snapshot, readMemory(engine, parent.cwd, parentId));
    if (!unchanged) throw new Error(projectMemoryChangedMessage());
    return parent.snapshot;
  } catch (error) {
    forgetParentMemory(engine, parentId);
    cancelChildRuns(engine, parentId);
    throw error;
  }
}

function currentScope(engine: Engine, cwd: string) {
  const account = engine.projectMemoryAccount?.();
  return account ? resolveMemoryScope(cwd, account) : null;
}

/**
 * Whether a child that was started with `then` may go on when `now` applies. A child from before the account was
 * confirmed has no preferences and may go on; the next child gets them.
 */
export function mayGoOn(then: ProjectMemorySnapshot | null, now: ProjectMemorySnapshot | null): boolean {
  return then === null || sameProjectMemory(then, now);
}

function sameProjectMemory(left: ProjectMemorySnapshot | null, right: ProjectMemorySnapshot | null): boolean {
  // Without preferences it makes no difference that the account was only confirmed now.
  if (!left || !right) return !(left ?? right)?.prompt;
  return left.scopeId === right.scopeId && left.prompt === right.prompt;
}

function ignoreFailure(check: () => unknown): void {
  try {
    check();
  } catch {
    // The check has already ended the sessions that are out of date.
  }
}
