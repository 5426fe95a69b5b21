import { type Stats, statSync } from "node:fs";

/** The clock of a file system moves in steps: two changes within one look the same. */
const CLOCK_STEP_MS = 50;

/**
 * What a reading of many files rests on. Each path is seen before it is read, links followed; later a look at each
 * tells whether the reading still holds.
 */
export class SeenPaths {
  readonly #paths = new Map<string, Stats | undefined>();
  readonly #texts = new Map<string, Stats | undefined>();
  /** Texts that were read and not looked at since. */
  readonly #readTexts = new Set<string>();
  readonly #begunAt = Date.now();
  #textsLookedAt = this.#begunAt;
  #isSettled = true;

  see(path: string): Stats | undefined {
    return this.#note(this.#paths, path);
  }

  /** One of many files of which only the wording matters: `isUnchanged` may be told to spare them. */
  seeText(path: string): void {
    this.#note(this.#texts, path);
  }

  /** The same for one that has just been read where it stands, so that looking at it can wait. */
  hasRead(path: string): void {
    if (!this.#texts.has(path)) this.#readTexts.add(path);
  }

  /**
   * Whether everything is as it was; never so for what had changed right before it was seen. Texts that were looked
   * at less than `textsHoldMs` ago are taken as they were then.
   */
  isUnchanged(textsHoldMs = 0): boolean {
    if (!this.#isSettled || !areSame(this.#paths)) return false;
    const now = Date.now();
    if (Math.abs(now - this.#textsLookedAt) < textsHoldMs) return true;
    this.#textsLookedAt = now;
    return areSame(this.#texts) && this.#areAsRead();
  }

  /** The first look comes after the reading, so it has to show that nothing has happened since that began. */
  #areAsRead(): boolean {
    for (const path of this.#readTexts) {
      const stats = look(path);
      if (!stats || Math.max(stats.ctimeMs, stats.mtimeMs) > this.#begunAt - CLOCK_STEP_MS) return false;
      this.#texts.set(path, stats);
    }
    this.#readTexts.clear();
    return true;
  }

  /** The first look counts: whatever has happened since is a change. */
  #note(seen: Map<string, Stats | undefined>, path: string): Stats | undefined {
    if (seen.has(path)) return seen.get(path);
    const stats = look(path);
    seen.set(path, stats);
    if (stats && Date.now() - stats.ctimeMs < CLOCK_STEP_MS) this.#isSettled = false;
    return stats;
  }
}

/** The last readings of a kind, each as long as it holds. */
export class RecentReadings<T> {
  readonly #readings = new Map<string, { seen: SeenPaths; value: T }>();
  readonly #limit: number;

  constructor(limit: number) {
    this.#limit = limit;
  }

  recall(key: string, textsHoldMs = 0): T | undefined {
    const reading = this.#readings.get(key);
    if (reading?.seen.isUnchanged(textsHoldMs)) return reading.value;
    this.#readings.delete(key);
    return undefined;
  }

  keep(key: string, seen: SeenPaths, value: T): void {
    this.#readings.delete(key);
    this.#readings.set(key, { seen, value });
    const [oldest = key] = this.#readings.keys();
    if (this.#readings.size > this.#limit) this.#readings.delete(oldest);
  }
}

function areSame(seen: ReadonlyMap<string, Stats | undefined>): boolean {
  for (const [path, before] of seen) if (!isSame(before, look(path))) return false;
  return true;
}

function isSame(before: Stats | undefined, now: Stats | undefined): boolean {
  if (!before || !now) return before === now;
  return (
    before.ino === now.ino &&
    before.ctimeMs === now.ctimeMs &&
    before.mtimeMs === now.mtimeMs &&
    before.size === now.size &&
    before.mode === now.mode &&
    before.dev === now.dev
  );
}

function look(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
