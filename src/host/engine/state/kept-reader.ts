/**
 * The last child that was started for reading. It is kept for a while, since a reader often goes on with the
 * conversation.
 */
export class KeptReader {
  readonly #keptMs: number;
  #timer: NodeJS.Timeout | undefined;
  #release = () => {};

  constructor(keptMs: number) {
    this.#keptMs = keptMs;
  }

  /** Calls `release` when the time is over or another child is kept. */
  keep(release: () => void): void {
    this.release();
    this.#release = release;
    this.#timer = setTimeout(() => this.release(), this.#keptMs).unref();
  }

  release(): void {
    clearTimeout(this.#timer);
    const release = this.#release;
    this.#release = () => {};
    release();
  }
}
