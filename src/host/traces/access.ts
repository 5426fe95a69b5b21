import { realpathSync } from "node:fs";
import { join } from "node:path";
import type { ProjectMemoryAccount } from "../../shared/sessions/project-memory.ts";
import type { ExecutionTraceOwner, ExecutionTraceSummary } from "../../shared/traces/execution-trace.ts";
import { resolveMemoryScope } from "../memory/memory-scope.ts";
import type { SessionRegistryEntry } from "../sessions/registry-entry.ts";
import { createRegistryStore, getEntry } from "../sessions/registry-store.ts";
import { storeRoot } from "../state/state-directory.ts";
import { validMemoryOwner } from "./trace-records.ts";

export type TraceAccess = (summary: ExecutionTraceSummary) => boolean;
type SessionLookup = (sessionId: string) => SessionRegistryEntry | undefined;

/**
 * Decides who may read a trace: everyone, unless it belongs to a project memory. Then only the same account may, as
 * long as the folder has not moved.
 */
export function executionTraceAccess(
  account: () => ProjectMemoryAccount | null | undefined = () => null,
  session: SessionLookup = getEntry,
): TraceAccess {
  return (summary) => {
    const { sessionId, parentSessionId, projectMemory } = summary;
    try {
      const owner = executionTraceMemoryOwner(sessionId, parentSessionId, session);
      const owners = [projectMemory, owner].filter((one) => one !== null && one !== undefined);
      const isMine = (one: ExecutionTraceOwner) =>
        validMemoryOwner(one) && resolveMemoryScope(one.workspace, account())?.id === one.scopeId;
      if (!owners.every(isMine)) return false;
      // Older summaries don't contain their owner, so it is looked up in the sessions.
      return projectMemory !== undefined || [sessionId, parentSessionId ?? sessionId].every(session);
    } catch {
      return false;
    }
  };
}

/** The project memory of a session or its parent. Throws when the two have different ones. */
export function executionTraceMemoryOwner(
  sessionId: string,
  parentSessionId: string | undefined,
  session: SessionLookup = getEntry,
): ExecutionTraceOwner | null {
  let owner: ExecutionTraceOwner | null = null;
  for (const id of [sessionId, parentSessionId]) {
    const entry = id === undefined ? undefined : session(id);
    const scopeId = entry?.projectMemoryScopeId ?? entry?.raw?.projectMemoryScopeId;
    if (!entry || !scopeId) continue;
    const candidate: unknown = { scopeId, workspace: realpathSync.native(entry.cwd) };
    if (!validMemoryOwner(candidate) || (owner && owner.scopeId !== candidate.scopeId)) {
      throw new Error("Invalid execution trace ownership");
    }
    owner = candidate;
  }
  return owner;
}

/** Looks sessions up in the state folder that contains the traces. */
export function traceSessions(root: () => string): SessionLookup {
  if (root === storeRoot) return getEntry;
  return createRegistryStore({ file: () => join(root(), "sessions.json") }).getEntry;
}
