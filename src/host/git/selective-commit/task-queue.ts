/** Runs tasks with the same key one after the other, and others at the same time. */
export class TaskQueue {
  readonly #tails = new Map<string, Promise<unknown>>();

  /** Runs a task after the earlier ones, even if they failed. */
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
