import { type Activity, changes, isLive, noStats } from "./activity.ts";

const TICK_MS = 1000;

/** The activities by session, and the listeners for their changes. */
export class ActivityBoard {
  readonly #activities = new Map<string, Activity>();
  readonly #listeners = new Set<() => void>();
  #isWatched = false;
  #ticker: NodeJS.Timeout | undefined;

  get runningCount(): number {
    let count = 0;
    for (const { state } of this.#activities.values()) if (isLive(state)) count++;
    return count;
  }

  get(id: string): Activity | undefined {
    return this.#activities.get(id);
  }

  all(): [string, Activity][] {
    return [...this.#activities];
  }

  /**
   * Changes an activity. Listeners are only called when the change is visible, so a stream of deltas calls them once.
   */
  update(id: string, change: Partial<Activity>, titleOf: () => string): void {
    const current = this.#activities.get(id);
    if (current && !changes(current, change)) return;
    const before: Activity = current ?? {
      state: "idle",
      label: () => "",
      icon: null,
      startedAt: null,
      stats: noStats(),
      title: titleOf(),
    };
    this.#activities.set(id, { ...before, ...change });
    this.tell();
    if (change.state) this.#retime();
  }

  /** Moves an activity to another id and replaces what was there, except its title. */
  rename(from: string, to: string): void {
    const activity = this.#activities.get(from);
    if (!activity) return;
    const title = this.#activities.get(to)?.title ?? activity.title;
    this.#activities.delete(from);
    this.#activities.set(to, { ...activity, title });
  }

  remove(id: string): void {
    this.#activities.delete(id);
    this.#retime();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  tell(): void {
    for (const listener of this.#listeners) listener();
  }

  /** Elapsed times are only updated while they are shown. */
  setWatched(isWatched: boolean): void {
    this.#isWatched = isWatched;
    this.#retime();
  }

  dispose(): void {
    this.setWatched(false);
    this.#listeners.clear();
  }

  #retime(): void {
    const isWanted = this.#isWatched && this.runningCount > 0;
    if (isWanted === (this.#ticker !== undefined)) return;
    if (isWanted) this.#ticker = setInterval(() => this.tell(), TICK_MS).unref();
    else {
      clearInterval(this.#ticker);
      this.#ticker = undefined;
    }
  }
}
