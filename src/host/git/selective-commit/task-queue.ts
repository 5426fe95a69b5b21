/** Lets tasks of one key run one after another, and those of different keys side by side. */
export class TaskQueue {
  readonly #tails = new Map<string, Promise<unknown>>();

  /** A failed task holds nobody up. */
  async run<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const before = this.#tails.get(key);
    const running = before ? before.then(task, task) : task();
    this.#tails.set(key, running);
    try {
      return await running;
    } finally {
      if (this.#tails.get(key) === running) this.#tails.delete(key);
    }
  }
}
