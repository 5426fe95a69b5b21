/** The child that was started last to hand out a history: whoever reads a conversation often goes on with it. */
export class KeptReader {
  readonly #keptMs: number;
  #timer: NodeJS.Timeout | undefined;
  #release = () => {};

  constructor(keptMs: number) {
    this.#keptMs = keptMs;
  }

  /** Calls `release` when its time is over, or when another one takes its place. */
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
