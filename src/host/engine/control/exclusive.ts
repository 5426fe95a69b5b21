import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import type { HoldKind, SessionHolds } from "../state/session-holds.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { TurnControl } from "../state/turn-control.ts";

export interface ExclusiveNeeds {
  holds: SessionHolds;
  table: SessionTable;
  memory: Pick<MemoryGuard, "checkAccess">;
  control: Pick<TurnControl, "stopChild">;
}

/** Runs `work` with the session to itself, after whoever holds it now. */
export async function withExclusive<Result>(
  needs: ExclusiveNeeds,
  sessionId: string,
  kind: HoldKind,
  work: () => Promise<Result>,
): Promise<Result> {
  const release = await needs.holds.acquire(sessionId, kind);
  try {
    needs.memory.checkAccess(sessionId);
    return await work();
  } finally {
    release();
    retireIfStale(needs, sessionId);
  }
}

/** Stops a child that was to be replaced as soon as nothing needed it; a turn still does. */
export function retireIfStale(
  { table, control }: Pick<ExclusiveNeeds, "table" | "control">,
  sessionId: string,
): void {
  const session = table.current(sessionId);
  if (session?.run || !table.takeStale(sessionId) || !session) return;
  table.remove(session);
  control.stopChild(session.child);
}
