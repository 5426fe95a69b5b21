import type { SubagentChildPolicy } from "../../harness/agent-harness.ts";
import { memoryOwner, resolveMemoryScope } from "../../memory/memory-scope.ts";
import type { ProjectMemorySnapshot } from "../../memory/memory-store.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { cancelChildRuns, stopChild } from "../children/child-exit.ts";
import { ACCOUNT_WAIT_MS } from "../limits.ts";
import { projectMemoryChangedMessage, projectMemoryOwnershipMessage } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { finishTurn } from "../turn/finish-turn.ts";

const REFRESH_MS = 1_000;
/** How long a resolved scope serves the frames of a stream, of which there are hundreds a second. */
const FRAME_SCOPE_MS = 250;

// Ties sessions to the preferences that a person approved for a project under one account: a session made with them
// belongs to that account and project for good, and a child runs only as long as they are what it was started with.

/** When a session's scope was last compared with the one that its child was started with. */
const scopeSeen = new WeakMap<LiveSession, number>();

/** Each engine waits for its account once: a gateway that stays silent must not hold up every request. */
const confirmations = new WeakMap<Engine, Promise<void>>();

/** Applies what changes elsewhere for as long as the engine lives; answers the end of it. */
export function followMemory(engine: Engine): () => void {
  if (!engine.projectMemoryAccount) return () => {};
  const timer = setInterval(() => refreshMemory(engine), REFRESH_MS).unref();
  return () => clearInterval(timer);
}

/** The account is only confirmed a moment after the app's start: what is begun before that waits for its preferences. */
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

/** Whether the signed-in account and the project are those that the session belongs to, if it belongs to any. */
export function isAccessible(
  engine: Engine,
  entry: SessionRegistryEntry,
  scopeIn = (cwd: string) => scopeOf(engine, cwd),
): boolean {
  const owner = entry.projectMemoryScopeId ?? entry.raw?.projectMemoryScopeId;
  if (owner === undefined) return true;
  try {
    return typeof owner === "string" && owner === scopeIn(entry.cwd);
  } catch {
    return false;
  }
}

/** The same test for a long list, asked without a wait: thousands of sessions lie in few folders. */
export function memoryAccessTest(engine: Engine): (entry: SessionRegistryEntry) => boolean {
  const scopes = new Map<string, string | undefined>();
  const scopeIn = (cwd: string) => {
    if (!scopes.has(cwd)) scopes.set(cwd, scopeOf(engine, cwd));
    return scopes.get(cwd);
  };
  return (entry) => isAccessible(engine, entry, scopeIn);
}

/** The id of the memory that a session in this folder would belong to. */
export function scopeOf(engine: Engine, cwd: string): string | undefined {
  const account = engine.projectMemoryAccount?.();
  return account && memoryOwner(cwd, account);
}

/** Throws unless the session, when it is known, is accessible. */
export function checkAccess(engine: Engine, sessionId: string): void {
  const entry = engine.registry.getEntry(sessionId);
  if (entry && !isAccessible(engine, entry)) throw new Error(projectMemoryOwnershipMessage());
}

/** The memory that applies to a child in this folder now. */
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

/** Throws when another memory applies than the one the session's child was started with, and ends the session. */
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

/** The same without a failure, and only for the scope: what each frame of a child is let in by. */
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
    // A folder that can't be resolved is as good as another one.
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

/** Applies what changed elsewhere: another window, another process, a sign-out. */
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

/** The memory for a subagent of this parent; throws when it is no longer the one of the parent's last turn. */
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
 * Whether what began with the one memory may go on under the other. The account is only confirmed a while after the
 * app's start: what began before that was told nothing, and the next child has the preferences.
 */
export function mayGoOn(then: ProjectMemorySnapshot | null, now: ProjectMemorySnapshot | null): boolean {
  return then === null || sameProjectMemory(then, now);
}

function sameProjectMemory(left: ProjectMemorySnapshot | null, right: ProjectMemorySnapshot | null): boolean {
  // An account that is only confirmed now changes nothing for those without preferences.
  if (!left || !right) return !(left ?? right)?.prompt;
  return (
    left.scopeId === right.scopeId &&
    left.revision === right.revision &&
    left.defaultRevision === right.defaultRevision &&
    left.enabled === right.enabled &&
    left.prompt === right.prompt
  );
}

function ignoreFailure(check: () => unknown): void {
  try {
    check();
  } catch {
    // The check has already ended what it found to be out of date.
  }
}
