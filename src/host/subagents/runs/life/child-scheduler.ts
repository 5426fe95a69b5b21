const MAX_EXECUTING = 4;

interface ScheduledChild {
  id: string;
  cwd: string;
  /** It may change files: no other such child runs in its folder meanwhile. */
  exclusive: boolean;
  /** Settles when the child's place is free again. */
  execute(): Promise<void>;
}

/** Decides when a queued child may start. The machine is one for all sessions, and so is this. */
class HostChildScheduler {
  readonly #queue: ScheduledChild[] = [];
  readonly #executing = new Set<ScheduledChild>();

  enqueue(child: ScheduledChild): void {
    this.#queue.push(child);
    this.#pump();
  }

  /** Only a child that has not started leaves the queue. */
  remove(id: string): void {
    const index = this.#queue.findIndex((child) => child.id === id);
    if (index >= 0) this.#queue.splice(index, 1);
  }

  #pump(): void {
    for (const child of [...this.#queue]) {
      if (this.#executing.size >= MAX_EXECUTING) return;
      if (child.exclusive && this.#isTaken(child.cwd)) continue;
      this.remove(child.id);
      this.#executing.add(child);
      const free = () => {
        this.#executing.delete(child);
        this.#pump();
      };
      child.execute().then(free, free);
    }
  }

  #isTaken(cwd: string): boolean {
    return [...this.#executing].some((child) => child.exclusive && child.cwd === cwd);
  }
}

export const hostScheduler = new HostChildScheduler();
