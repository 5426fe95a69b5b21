const MAX_EXECUTING = 4;

interface ScheduledChild {
  id: string;
  cwd: string;
  /** Whether the child may change files. Only one such child runs in a folder at a time. */
  exclusive: boolean;
  /** Whether the child waits for the person, which may take hours. It doesn't count as running meanwhile. */
  isWaiting(): boolean;
  /** Runs the child; settles when its place is free again. */
  execute(): Promise<void>;
}

/** Decides when a queued child may start. There is one scheduler for all sessions, since they share the machine. */
class HostChildScheduler {
  readonly #queue: ScheduledChild[] = [];
  readonly #executing = new Set<ScheduledChild>();

  enqueue(child: ScheduledChild): void {
    this.#queue.push(child);
    this.pump();
  }

  /** Removes a child that hasn't started yet. */
  remove(id: string): void {
    const index = this.#queue.findIndex((child) => child.id === id);
    if (index >= 0) this.#queue.splice(index, 1);
  }

  /** Starts all queued children that there is room for. */
  pump(): void {
    for (const child of [...this.#queue]) {
      const atWork = [...this.#executing].filter((other) => !other.isWaiting());
      if (atWork.length >= MAX_EXECUTING) return;
      if (child.exclusive && this.#isTaken(child.cwd)) continue;
      this.remove(child.id);
      this.#executing.add(child);
      const free = () => {
        this.#executing.delete(child);
        this.pump();
      };
      child.execute().then(free, free);
    }
  }

  #isTaken(cwd: string): boolean {
    return [...this.#executing].some((child) => child.exclusive && child.cwd === cwd);
  }
}

export const hostScheduler = new HostChildScheduler();
