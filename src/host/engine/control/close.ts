import { t } from "../../../shared/language/ui-language.ts";
import { stopChild } from "../children/child-exit.ts";
import { forgetParentMemory } from "../memory/project-memory-guard.ts";
import type { Engine } from "../state/engine.ts";
import { cancelSession } from "./cancel.ts";

/** Ends a session for good, with all that the host keeps of it. */
export function closeSession(engine: Engine, sessionId: string): Promise<void> {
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

  // The entry first: a host that ends in between must not list a session without its conversation.
  const removed = (await engine.removals.remove(sessionId)) || registry.isGone(sessionId);
  if (removed) {
    if (entry) engine.removeConversation(entry);
    // A snapshot that is still being taken would stay in the repository for good.
    await engine.snapshots.settled(sessionId);
    const mainGitDir = [...turns.read(sessionId).values()].findLast(
      (record) => record.mainGitDir,
    )?.mainGitDir;
    // A subagent works in its parent's turn, which has the snapshots.
    if (entry && !entry.subagent) await engine.dropCheckpoints(entry.cwd, sessionId, mainGitDir);
    turns.remove(sessionId);
  } else failures.push(new Error(entryRemains()));
  engine.sessionsChanged();
  if (failures.length > 0) throw failures[0];
}

const entryRemains = () =>
  t(
    "A sessão não pôde ser removida da lista. Tente novamente.",
    "The session couldn't be removed from the list. Try again.",
  );
