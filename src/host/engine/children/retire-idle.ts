import type { SessionRegistry } from "../../sessions/registry-entry.ts";
import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import type { ChildRegistry } from "../state/child-registry.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionHolds } from "../state/session-holds.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { TurnControl } from "../state/turn-control.ts";

export interface RetireNeeds {
  table: SessionTable;
  children: Pick<ChildRegistry, "configurationChanged">;
  holds: SessionHolds;
  control: Pick<TurnControl, "stopChild">;
  registry: Pick<RegistryAccess, "isGone">;
  memory: Pick<MemoryGuard, "forgetParent">;
  cancelSubagents(sessionId: string): void;
}

/** Stops a child that was only started to be read, unless something else has come to need it. */
export function evictIfIdle(needs: RetireNeeds, session: LiveSession): void {
  const { table, holds } = needs;
  const hold = holds.kind(session.id);
  const needed =
    session.readers > 0 ||
    session.run !== undefined ||
    !session.cards.empty ||
    holds.isAdmitting(session.id) ||
    (hold !== undefined && hold !== "read");
  if (!needed && table.isCurrent(session)) retire(needs, session);
}

/** Children read the models and connectors at their start: each is replaced as soon as its work allows. */
export function refreshProviders(needs: RetireNeeds): void {
  const { table, holds, children } = needs;
  // Those that are only starting learn of it when their session is known.
  children.configurationChanged();
  for (const session of table.all()) {
    if (session.run || holds.kind(session.id)) table.markStale(session.id);
    else {
      table.takeStale(session.id);
      retire(needs, session);
    }
  }
}

/** The sessions with a turn in progress. One that was deleted elsewhere ends here, without a word to anybody. */
export function activeSessions(needs: RetireNeeds, listed: SessionRegistry): Set<string> {
  const active = new Set<string>();
  for (const session of needs.table.all()) {
    const { id, run } = session;
    if (!listed.has(id) && needs.registry.isGone(id)) {
      needs.memory.forgetParent(id);
      needs.cancelSubagents(id);
      run?.hooks?.abort();
      run?.hostTools.dispose();
      run?.trace.close("cancelled");
      needs.table.takeStale(id);
      retire(needs, session);
    } else if (run) active.add(id);
  }
  return active;
}

function retire({ table, control }: RetireNeeds, session: LiveSession): void {
  table.remove(session);
  control.stopChild(session.child);
}
