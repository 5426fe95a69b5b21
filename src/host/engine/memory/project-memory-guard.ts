import { rmSync } from "node:fs";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { SubagentChildPolicy } from "../../harness/agent-harness.ts";
import type { HarnessSpawn } from "../../harness/child/prepared-spawn.ts";
import { type ProjectMemoryAccount, resolveMemoryScope } from "../../memory/memory-scope.ts";
import type { ProjectMemorySnapshot, ProjectMemoryStore } from "../../memory/memory-store.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { projectMemoryChangedMessage, projectMemoryOwnershipMessage } from "../messages.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority, SessionPermit } from "../state/session-authority.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { TurnControl } from "../state/turn-control.ts";

const REFRESH_MS = 1_000;
/** How long a resolved scope serves the frames of a stream, of which there are hundreds a second. */
const FRAME_SCOPE_MS = 250;

export interface MemoryGuardNeeds {
  account: (() => ProjectMemoryAccount | undefined) | undefined;
  store: ProjectMemoryStore;
  registry: Pick<RegistryAccess, "getEntry">;
  table: SessionTable;
  authority: SessionAuthority;
  control: TurnControl;
  cancelSubagents(sessionId: string): void;
  sessionsChanged(): void;
  /** Set in an engine for subagents: the memory that a parent's turn handed on. */
  childOnly: boolean;
  inherit: ((parentSessionId: string) => ProjectMemorySnapshot | null) | undefined;
}

/** What a parent's last turn hands to its subagents, also while the parent has no child. */
interface ParentMemory {
  readonly cwd: string;
  readonly snapshot: ProjectMemorySnapshot | null;
  readonly permit: SessionPermit;
}

/**
 * Ties sessions to the preferences that a person approved for a project under one account: a session made with them
 * belongs to that account and project for good, and a child runs only as long as they are what it was started with.
 */
export class MemoryGuard {
  readonly #needs: MemoryGuardNeeds;
  readonly #parents = new Map<string, ParentMemory>();
  readonly #scopeSeen = new WeakMap<LiveSession, number>();
  readonly #timer: NodeJS.Timeout | undefined;

  constructor(needs: MemoryGuardNeeds) {
    this.#needs = needs;
    if (needs.account) this.#timer = setInterval(() => this.refresh(), REFRESH_MS).unref();
  }

  /** Whether the signed-in account and the project are those that the session belongs to, if it belongs to any. */
  isAccessible(entry: SessionRegistryEntry, scopeOf = (cwd: string) => this.scopeOf(cwd)): boolean {
    const owner = entry.projectMemoryScopeId ?? entry.raw?.projectMemoryScopeId;
    if (owner === undefined) return true;
    try {
      return typeof owner === "string" && owner === scopeOf(entry.cwd);
    } catch {
      return false;
    }
  }

  /** The same test for a long list, asked without a wait: thousands of sessions lie in few folders. */
  accessTest(): (entry: SessionRegistryEntry) => boolean {
    const scopes = new Map<string, string | undefined>();
    const scopeOf = (cwd: string) => {
      if (!scopes.has(cwd)) scopes.set(cwd, this.scopeOf(cwd));
      return scopes.get(cwd);
    };
    return (entry) => this.isAccessible(entry, scopeOf);
  }

  /** The id of the memory that a session in this folder would belong to. */
  scopeOf(cwd: string): string | undefined {
    return this.#scope(cwd)?.id;
  }

  /** Throws unless the session, when it is known, is accessible. */
  checkAccess(sessionId: string): void {
    const entry = this.#needs.registry.getEntry(sessionId);
    if (entry && !this.isAccessible(entry)) throw new Error(projectMemoryOwnershipMessage());
  }

  /** The memory that applies to a child in this folder now. */
  read(cwd: string, sessionId?: string, policy?: SubagentChildPolicy): ProjectMemorySnapshot | null {
    const { childOnly, inherit, store } = this.#needs;
    if (sessionId !== undefined) this.checkAccess(sessionId);
    const scope = this.#scope(cwd);
    if (!policy && !childOnly) return scope ? store.snapshot(scope) : null;
    const inherited = policy && inherit ? inherit(policy.parentSessionId) : null;
    if (inherited && inherited.scopeId !== scope?.id) throw new Error(projectMemoryOwnershipMessage());
    return inherited;
  }

  /** Throws when another memory applies than the one the session's child was started with, and ends the session. */
  assertCurrent(session: LiveSession): void {
    try {
      const memory = this.read(session.cwd, session.id, session.subagentChild);
      if (!sameProjectMemory(memory, session.projectMemory)) throw new Error(projectMemoryChangedMessage());
    } catch (error) {
      this.invalidate(session);
      throw error;
    }
  }

  /** The same without a failure, and only for the scope: what each frame of a child is let in by. */
  admitsFrame(session: LiveSession): boolean {
    if (!session.projectMemory) return true;
    const now = performance.now();
    if (now - (this.#scopeSeen.get(session) ?? Number.NEGATIVE_INFINITY) < FRAME_SCOPE_MS) return true;
    try {
      if (this.#scope(session.cwd)?.id === session.projectMemory.scopeId) {
        this.#scopeSeen.set(session, now);
        return true;
      }
    } catch {
      // A folder that can't be resolved is as good as another one.
    }
    this.invalidate(session);
    return false;
  }

  invalidate(session: LiveSession): void {
    const { table, control, cancelSubagents, sessionsChanged } = this.#needs;
    if (!table.isCurrent(session)) return;
    this.forgetParent(session.id);
    cancelSubagents(session.id);
    session.parts.clear();
    control.end(session, "error", projectMemoryChangedMessage());
    table.remove(session);
    control.stopChild(session.child);
    sessionsChanged();
  }

  /** Applies what changed elsewhere: another window, another process, a sign-out. */
  refresh(): void {
    const { table } = this.#needs;
    for (const session of table.all()) ignoreFailure(() => this.assertCurrent(session));
    for (const parentId of [...this.#parents.keys()]) {
      if (!table.current(parentId)) ignoreFailure(() => this.inheritFrom(parentId));
    }
  }

  rememberParent(session: LiveSession): void {
    this.#parents.set(session.id, {
      cwd: session.cwd,
      snapshot: session.projectMemory,
      permit: this.#needs.authority.permit(session.id),
    });
  }

  forgetParent(sessionId: string): void {
    this.#parents.delete(sessionId);
  }

  /** The memory for a subagent of this parent; throws when it is no longer the one of the parent's last turn. */
  inheritFrom(parentId: string): ProjectMemorySnapshot | null {
    try {
      const live = this.#needs.table.current(parentId);
      if (live) {
        this.assertCurrent(live);
        if (!this.#parents.has(parentId)) this.rememberParent(live);
      }
      const parent = this.#parents.get(parentId);
      if (!parent) throw new Error(projectMemoryChangedMessage());
      parent.permit.checkOpen();
      const unchanged =
        parent.permit.holds() &&
        this.#needs.registry.getEntry(parentId)?.cwd === parent.cwd &&
        sameProjectMemory(parent.snapshot, this.read(parent.cwd, parentId));
      if (!unchanged) throw new Error(projectMemoryChangedMessage());
      return parent.snapshot;
    } catch (error) {
      this.forgetParent(parentId);
      this.#needs.cancelSubagents(parentId);
      throw error;
    }
  }

  dispose(): void {
    clearInterval(this.#timer);
    this.#parents.clear();
  }

  #scope(cwd: string) {
    const account = this.#needs.account?.();
    return account ? resolveMemoryScope(cwd, account) : null;
  }
}

export function sameProjectMemory(
  left: ProjectMemorySnapshot | null,
  right: ProjectMemorySnapshot | null,
): boolean {
  if (!left || !right) return left === right;
  return (
    left.scopeId === right.scopeId &&
    left.revision === right.revision &&
    left.defaultRevision === right.defaultRevision &&
    left.enabled === right.enabled &&
    left.prompt === right.prompt
  );
}

/** Deletes the private file through which the child got the person's preferences. */
export function removeMemoryPrompt(prepared: HarnessSpawn, memory: ProjectMemorySnapshot | null): void {
  if (!memory?.prompt || !prepared.systemPromptFile) return;
  try {
    rmSync(prepared.systemPromptFile, { force: true });
  } catch (error) {
    log("omp", "Could not remove the private memory prompt:", errorMessage(error));
  }
}

function ignoreFailure(check: () => unknown): void {
  try {
    check();
  } catch {
    // The check has already ended what it found to be out of date.
  }
}
