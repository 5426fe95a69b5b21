import { stopChild } from "../children/child-exit.ts";
import { checkAccess } from "../memory/project-memory-guard.ts";
import type { Engine } from "../state/engine.ts";
import type { HoldKind } from "../state/sessions/session-holds.ts";

/** Runs `work` alone on the session, after earlier holders are done. */
export async function withExclusive<Result>(
  engine: Engine,
  sessionId: string,
  kind: HoldKind,
  work: () => Promise<Result>,
): Promise<Result> {
  const release = await engine.holds.acquire(sessionId, kind);
  try {
    checkAccess(engine, sessionId);
    return await work();
  } finally {
    release();
    retireIfStale(engine, sessionId);
  }
}

/** Stops a child that was marked for replacement, unless a turn still needs it. */
export function retireIfStale(engine: Engine, sessionId: string): void {
  const { table } = engine;
  const session = table.current(sessionId);
  if (session?.run || !table.takeStale(sessionId) || !session) return;
  table.remove(session);
  stopChild(engine, session.child);
}
