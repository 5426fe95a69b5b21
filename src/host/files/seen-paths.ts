import { type Stats, statSync } from "node:fs";

/** The clock of a file system moves in steps: two changes within one look the same. */
const CLOCK_STEP_MS = 50;

/**
 * The files that a result was read from. Each path is noted before it is read, links followed; later a check of all
 * tells whether the result is still valid.
 */
export class SeenPaths {
  readonly #paths = new Map<string, Stats | undefined>();
  readonly #texts = new Map<string, Stats | undefined>();
  /** Texts that were read but whose state has not been noted yet. */
  readonly #readTexts = new Set<string>();
  readonly #begunAt = Date.now();
  #textsLookedAt = this.#begunAt;
  #isSettled = true;

  see(path: string): Stats | undefined {
    return this.#note(this.#paths, path);
  }

  /** Notes a file of which only the wording matters: `isUnchanged` may skip it for a while. */
  seeText(path: string): void {
    this.#note(this.#texts, path);
  }

  /** Notes such a file after it was read; its state is looked up at the next check. */
  hasRead(path: string): void {
    if (!this.#texts.has(path)) this.#readTexts.add(path);
  }

  /**
   * Whether all files are unchanged. Always false when one had changed right before it was noted. Texts checked less
   * than `textsHoldMs` ago are not checked again.
   */
  isUnchanged(textsHoldMs = 0): boolean {
    if (!this.#isSettled || !areSame(this.#paths)) return false;
    const now = Date.now();
    if (Math.abs(now - this.#textsLookedAt) < textsHoldMs) return true;
    this.#textsLookedAt = now;
    return areSame(this.#texts) && this.#areAsRead();
  }

  /**
   * Notes the state of the texts for the first time. They count as unchanged only if their last change was before
   * reading began.
   */
  #areAsRead(): boolean {
    for (const path of this.#readTexts) {
      const stats = look(path);
      if (!stats || Math.max(stats.ctimeMs, stats.mtimeMs) > this.#begunAt - CLOCK_STEP_MS) return false;
      this.#texts.set(path, stats);
    }
    this.#readTexts.clear();
    return true;
  }

  /** Keeps the first state of a path, so that all later changes are noticed. */
  #note(seen: Map<string, Stats | undefined>, path: string): Stats | undefined {
    if (seen.has(path)) return seen.get(path);
    const stats = look(path);
    seen.set(path, stats);
    if (stats && Date.now() - stats.ctimeMs < CLOCK_STEP_MS) this.#isSettled = false;
    return stats;
  }
}

/** The last results of a kind, each kept as long as its files are unchanged. */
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
