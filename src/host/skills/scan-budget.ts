import { type Dirent, readdirSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";

const MAX_DIRECTORIES = 2000;
const MAX_ENTRIES = 8192;
/** The longest time for which the host may be blocked. */
const MAX_BLOCKED_MS = 10;

interface FolderEntry {
  name: string;
  isLink: boolean;
}

/** The limits for one search through folders of unknown size. */
export class ScanBudget {
  #directories = 0;
  #entries = 0;
  #resumedAt = performance.now();

  get isSpent(): boolean {
    return this.#directories >= MAX_DIRECTORIES || this.#entries >= MAX_ENTRIES;
  }

  get needsPause(): boolean {
    return performance.now() - this.#resumedAt > MAX_BLOCKED_MS;
  }

  /** Lets the host do other work. */
  async pause(): Promise<void> {
    await nextTurn();
    this.#resumedAt = performance.now();
  }

  /** The folders in a folder, and links that may lead to folders, sorted by name; empty when it can't be read. */
  foldersIn(folder: string): FolderEntry[] {
    if (this.isSpent) return [];
    this.#directories += 1;
    let entries: Dirent[];
    try {
      entries = readdirSync(folder, { withFileTypes: true });
    } catch {
      return [];
    }
    const counted = entries.slice(0, MAX_ENTRIES - this.#entries);
    this.#entries += counted.length;
    return counted
      .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
      .map((entry) => ({ name: entry.name, isLink: entry.isSymbolicLink() }))
      .sort((a, b) => (a.name < b.name ? -1 : 1));
  }
}
