import type { SessionRegistry } from "../../sessions/registry-entry.ts";
import { forgetParentMemory } from "../memory/project-memory-guard.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { cancelChildRuns, stopChild } from "./child-exit.ts";

/** Leaves the child that was started to be read for the request that often follows, and stops the one before. */
export function keepForNextRequest(engine: Engine, session: LiveSession): void {
  if (session.reading === "only") evictIfIdle(engine, session);
  else engine.keptReader.keep(() => evictIfIdle(engine, session));
}

/** Stops a child that was only started to be read, unless something else has come to need it. */
export function evictIfIdle(engine: Engine, session: LiveSession): void {
  const { table, holds } = engine;
  const hold = holds.kind(session.id);
  const needed =
    session.reading === undefined ||
    session.readers > 0 ||
    session.run !== undefined ||
    !session.cards.empty ||
    holds.isAdmitting(session.id) ||
    (hold !== undefined && hold !== "read");
  if (!needed && table.isCurrent(session)) replaceChild(engine, session);
}

/** Children read the models and connectors at their start: each is replaced as soon as its work allows. */
export function refreshProviders(engine: Engine): void {
  const { table, holds, children } = engine;
  // Those that are only starting learn of it when their session is known.
  children.configurationChanged();
  for (const session of table.all()) {
    if (session.run || holds.kind(session.id)) table.markStale(session.id);
    else {
      table.takeStale(session.id);
      replaceChild(engine, session);
    }
  }
}

/**
 * The sessions with a turn in progress, here or in another program. One that was deleted elsewhere ends here, without
 * a word to anybody.
 */
export function activeSessions(engine: Engine, listed: SessionRegistry): Set<string> {
  const active = new Set(engine.registry.workedOnBesides(engine.worker));
  for (const session of engine.table.all()) {
    const { id, run } = session;
    if (!listed.has(id) && engine.registry.isGone(id)) {
      forgetParentMemory(engine, id);
      cancelChildRuns(engine, id);
      run?.hooks?.abort();
      run?.hostTools.dispose();
      run?.trace.close("cancelled");
      engine.table.takeStale(id);
      replaceChild(engine, session);
    } else if (run) active.add(id);
  }
  return active;
}

/** Replaces an idle child whose conversation another program has gone on with: it would know nothing of that. */
export function retireOutrun(engine: Engine, id: string): void {
  const session = engine.table.running(id);
  if (!session || session.run || session.readers > 0) return;
  if (engine.registry.workedOnSince(id, session.openedAt, engine.worker)) replaceChild(engine, session);
}

/** Stops the child: the next use of the session starts another one. */
export function replaceChild(engine: Engine, session: LiveSession): void {
  engine.table.remove(session);
  stopChild(engine, session.child);
}
