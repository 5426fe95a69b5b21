/** Work that goes on behind the sessions, by session. */
export class PendingWork {
  readonly #pending = new Map<string, Promise<unknown>>();

  track(sessionId: string, work: Promise<unknown>): void {
    const all = Promise.allSettled([this.#pending.get(sessionId), work]).then(() => {
      if (this.#pending.get(sessionId) === all) this.#pending.delete(sessionId);
    });
    this.#pending.set(sessionId, all);
  }

  /** Settles once all that was begun for the session is over. */
  async settled(sessionId: string): Promise<void> {
    await this.#pending.get(sessionId);
  }
}
