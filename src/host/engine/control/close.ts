import { entryRemains } from "../../sessions/registry-store.ts";
import { stopChild } from "../children/child-exit.ts";
import { forgetParentMemory } from "../memory/project-memory-guard.ts";
import type { Engine } from "../state/engine.ts";
import { ensureNotWorkedOn } from "../turn/start/follow-up.ts";
import { cancelSession } from "./cancel.ts";

/**
 * Deletes a session with everything that the host stores of it, unless another program works on it: its agent would go
 * on, and its answer be lost.
 */
export async function closeSession(engine: Engine, sessionId: string): Promise<void> {
  // The conversations of subagents end with their parent's session.
  if (!engine.childOnly) ensureNotWorkedOn(engine, sessionId);
  return engine.authority.close(sessionId, () => closeOnce(engine, sessionId));
}

async function closeOnce(engine: Engine, sessionId: string): Promise<void> {
  const { table, registry, turns } = engine;
  forgetParentMemory(engine, sessionId);
  const entry = registry.getEntry(sessionId);
  engine.apps.forget(sessionId);
  engine.histories.forget(sessionId);
  if (!entry?.subagent) await engine.subagents?.obtain().deleteParent(sessionId);
  const openingEnded = engine.openings.abort(sessionId);
  const failures: unknown[] = [];
  await cancelSession(engine, sessionId).catch((error) => failures.push(error));
  await openingEnded;
  const left = table.current(sessionId);
  if (left) {
    left.run?.trace.close("cancelled");
    table.remove(left);
    stopChild(engine, left.child);
  }
  table.takeStale(sessionId);
  table.forgetGrants(sessionId);

  // Removes the entry first: if the host ended in between, the list must not show a session without a conversation.
  const removed = (await engine.removals.remove(sessionId)) || registry.isGone(sessionId);
  if (removed) {
    if (entry) engine.removeConversation(entry);
    // Wait for a snapshot that is being taken, or it would stay in the repository for good.
    await engine.snapshots.settled(sessionId);
    const mainGitDir = [...turns.read(sessionId).values()].findLast(
      (record) => record.mainGitDir,
    )?.mainGitDir;
    // A subagent has no snapshots of its own: they belong to its parent's turn.
    if (entry && !entry.subagent) await engine.dropCheckpoints(entry.cwd, sessionId, mainGitDir);
    turns.remove(sessionId);
  } else failures.push(entryRemains());
  engine.sessionsChanged();
  if (failures.length > 0) throw failures[0];
}
