import { type FSWatcher, watch } from "node:fs";
import type { Worktree } from "./selection-git.ts";

const MOST_WATCHED = 8;
/** A command writes several files, and an agent may run many commands, so wait until they have ended. */
const SETTLED_AFTER_MS = 500;
/** A commit that fails only takes its lock away. */
const TELLING = ["index", "index.lock", "HEAD", "ORIG_HEAD"];

/**
 * Reports when git has written in a repository that the person has looked at, for instance after a manual commit or a
 * change of branch.
 */
export class RepositoryWatch {
  readonly #moved: (root: string) => void;
  readonly #watchers = new Map<string, FSWatcher>();

  constructor(moved: (root: string) => void) {
    this.#moved = moved;
  }

  add({ root, gitDir }: Pick<Worktree, "root" | "gitDir">): void {
    if (this.#watchers.has(root)) return;
    let timer: NodeJS.Timeout | undefined;
    const hear = (_: string, name: string | null) => {
      if (!TELLING.includes(name ?? "")) return;
      clearTimeout(timer);
      timer = setTimeout(() => this.#moved(root), SETTLED_AFTER_MS).unref();
    };
    try {
      const watcher = watch(gitDir, { persistent: false }, hear);
      watcher.on("error", () => this.#drop(root));
      this.#watchers.set(root, watcher);
    } catch {
      // Some drives can't be watched, and the system may have too many watchers: then the state is read again when
      // the person returns.
      return;
    }
    const [oldest = root] = this.#watchers.keys();
    if (this.#watchers.size > MOST_WATCHED) this.#drop(oldest);
  }

  #drop(root: string): void {
    this.#watchers.get(root)?.close();
    this.#watchers.delete(root);
  }
}
