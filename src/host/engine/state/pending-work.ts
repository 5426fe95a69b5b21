/** Background work, by session. */
export class PendingWork {
  readonly #pending = new Map<string, Promise<unknown>>();

  track(sessionId: string, work: Promise<unknown>): void {
    const all = Promise.allSettled([this.#pending.get(sessionId), work]).then(() => {
      if (this.#pending.get(sessionId) === all) this.#pending.delete(sessionId);
    });
    this.#pending.set(sessionId, all);
  }

  async allSettled(): Promise<void> {
    await Promise.all(this.#pending.values());
  }

  /** Settles once all work for the session is done. */
  async settled(sessionId: string): Promise<void> {
    await this.#pending.get(sessionId);
  }
}
