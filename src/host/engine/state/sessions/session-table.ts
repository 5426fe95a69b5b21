import type { LiveSession } from "./live-session.ts";

/** The live sessions, and what outlasts their children: permissions, and marks that a child has to be replaced. */
export class SessionTable {
  readonly #sessions = new Map<string, LiveSession>();
  readonly #grants = new Map<string, Set<string>>();
  readonly #stale = new Set<string>();
  #generations = 0;

  current(id: string): LiveSession | undefined {
    return this.#sessions.get(id);
  }

  /** The live session, if its child is still running. */
  running(id: string): LiveSession | undefined {
    const session = this.#sessions.get(id);
    return session?.child.alive ? session : undefined;
  }

  /** The id of the live session; a page that has not heard of it yet may still use the draft's id. */
  idOf(key: string): string {
    if (this.#sessions.has(key)) return key;
    return this.all().find(({ run }) => run?.draftId === key)?.id ?? key;
  }

  isCurrent(session: LiveSession): boolean {
    return this.#sessions.get(session.id) === session;
  }

  /** Copied, since stopping a child removes its session while the caller goes through the list. */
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

  /**
   * Removes the session without an event, so a child that is stopped afterwards ends no turn. False when another
   * session has the id.
   */
  remove(session: LiveSession): boolean {
    return this.isCurrent(session) && this.#sessions.delete(session.id);
  }

  /** Gives the session a new id, without permissions. A mark that its child has to be replaced goes with it. */
  relabel(session: LiveSession, id: string): void {
    const wasStale = this.takeStale(session.id);
    this.remove(session);
    session.id = id;
    session.generation = this.nextGeneration();
    session.grants = new Set();
    this.publish(session);
    if (wasStale) this.#stale.add(id);
  }

  /** Marks the session's child to be replaced as soon as nothing needs it. */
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

  /** Whether a live session or permissions exist under this id. */
  knows(id: string): boolean {
    return this.#sessions.has(id) || this.#grants.has(id);
  }

  clear(): void {
    this.#sessions.clear();
    this.#stale.clear();
  }
}
