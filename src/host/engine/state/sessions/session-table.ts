import type { LiveSession } from "./live-session.ts";

/** The live sessions and what outlives their children: the grants and the wish for a new child. */
export class SessionTable {
  readonly #sessions = new Map<string, LiveSession>();
  readonly #grants = new Map<string, Set<string>>();
  readonly #stale = new Set<string>();
  #generations = 0;

  current(id: string): LiveSession | undefined {
    return this.#sessions.get(id);
  }

  /** The live session when its child still runs. */
  running(id: string): LiveSession | undefined {
    const session = this.#sessions.get(id);
    return session?.child.alive ? session : undefined;
  }

  /** The id of the live session that is meant: a page that is behind may still call a new one by its draft. */
  idOf(key: string): string {
    if (this.#sessions.has(key)) return key;
    return this.all().find(({ run }) => run?.draftId === key)?.id ?? key;
  }

  isCurrent(session: LiveSession): boolean {
    return this.#sessions.get(session.id) === session;
  }

  /** A copy: stopping a child removes its session. */
  all(): LiveSession[] {
    return [...this.#sessions.values()];
  }

  nextGeneration(): number {
    this.#generations += 1;
    return this.#generations;
  }

  publish(session: LiveSession): void {
    this.#sessions.set(session.id, session);
    this.#grants.set(session.id, session.grants);
  }

  /** Says nothing to anybody: a child stopped after this ends no turn. False when another session has the id. */
  remove(session: LiveSession): boolean {
    return this.isCurrent(session) && this.#sessions.delete(session.id);
  }

  /** Gives the session a new id with nothing granted; a wish for a new child goes with it. */
  relabel(session: LiveSession, id: string): void {
    const wasStale = this.takeStale(session.id);
    this.remove(session);
    session.id = id;
    session.generation = this.nextGeneration();
    session.grants = new Set();
    this.publish(session);
    if (wasStale) this.#stale.add(id);
  }

  /** The child has to be replaced as soon as nothing needs it. */
  markStale(id: string): void {
    this.#stale.add(id);
  }

  takeStale(id: string): boolean {
    return this.#stale.delete(id);
  }

  grants(id: string): Set<string> {
    return this.#grants.get(id) ?? new Set();
  }

  forgetGrants(id: string): void {
    this.#grants.delete(id);
  }

  /** Whether something here still goes by this id. */
  knows(id: string): boolean {
    return this.#sessions.has(id) || this.#grants.has(id);
  }

  clear(): void {
    this.#sessions.clear();
    this.#stale.clear();
  }
}
