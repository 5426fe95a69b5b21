import type { SessionRegistry } from "../../sessions/registry-entry.ts";
import { forgetParentMemory } from "../memory/project-memory-guard.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { cancelChildRuns, stopChild } from "./child-exit.ts";

/** Keeps a child that was started for reading, since a request often follows; stops the one kept before. */
export function keepForNextRequest(engine: Engine, session: LiveSession): void {
  if (session.reading === "only") evictIfIdle(engine, session);
  else engine.keptReader.keep(() => evictIfIdle(engine, session));
}

/** Stops a child that was started for reading, unless it has become needed for something else. */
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

/**
 * Replaces all children, which read the models and connectors only when they start; one that is at work is replaced
 * afterwards.
 */
export function refreshProviders(engine: Engine): void {
  const { table, holds, children } = engine;
  // Children that are still starting are replaced once their session is known.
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
 * The sessions with a turn in progress, here or in another program. Sessions that another program has deleted are
 * ended here, without an event.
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

/**
 * Stops an idle child when another program has continued its conversation, or has changed the models or connectors: it
 * knows neither.
 */
export function retireOutrun(engine: Engine, id: string): void {
  const { table, registry, children, worker } = engine;
  const session = table.running(id);
  if (!session || session.run || session.readers > 0) return;
  const isOutrun = registry.workedOnSince(id, session.openedAt, worker);
  if (isOutrun || children.of(session.child)?.isOutdated()) replaceChild(engine, session);
}

/** Stops the child: the next use of the session starts another one. */
export function replaceChild(engine: Engine, session: LiveSession): void {
  engine.table.remove(session);
  stopChild(engine, session.child);
}
