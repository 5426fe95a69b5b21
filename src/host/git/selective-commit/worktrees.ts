import { realpathSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import {
  type RepositoryFolders,
  repositoryFolders,
  repositoryRefusal,
  withoutOwnFilters,
} from "../repository.ts";
import { askToStop, commitElsewhere, mayHaveLeftovers, settleLeftovers } from "./leftovers.ts";
import { type RepositoryState, readState } from "./repository-state.ts";
import { RepositoryWatch } from "./repository-watch.ts";
import type { Worktree } from "./selection-git.ts";
import { TaskQueue } from "./task-queue.ts";

const MOST_REMEMBERED = 8;

interface Running {
  controller: AbortController;
  work: Promise<unknown>;
}

/** The working trees in which changes are selected, committed or pushed. */
export class Worktrees {
  readonly #selections = new TaskQueue();
  readonly #mutations = new TaskQueue();
  /** The last state shown for each working tree, by its root. */
  readonly #seen = new Map<string, RepositoryState>();
  readonly #committing = new Set<string>();
  readonly #running = new Map<string, Running>();
  readonly #watch: RepositoryWatch | undefined;

  /** `moved` is called when git has written in a working tree that was looked at. */
  constructor(moved?: (root: string) => void) {
    this.#watch = moved && new RepositoryWatch(moved);
  }

  /** Runs the task with the working tree of `dir`, while no other selection uses it. */
  async select<Result>(dir: string, task: (worktree: Worktree) => Promise<Result>): Promise<Result> {
    const folders = await repositoryOf(dir);
    const { root, gitDir } = folders;
    const quiet = await withoutOwnFilters(folders);
    return this.#selections.run(root, async () => {
      await settleLeftovers(gitDir);
      const contents = this.#seen.get(root)?.contents ?? new Map();
      return task({ root, gitDir, quiet, contents });
    });
  }

  /** Cleans up after killed hosts, whose locks would prevent any commit there, even a manual one. */
  async settle(folders: readonly string[]): Promise<void> {
    const settled = folders.map(async (folder) => {
      if (mayHaveLeftovers(folder)) await this.select(folder, async () => {});
    });
    // Failures are ignored here: the person sees them when looking at the changes.
    await Promise.allSettled(settled);
  }

  /**
   * Runs commits, pushes and new pull requests of one working tree one after the other. Each gets a signal to stop
   * it.
   */
  async mutate<Result>(dir: string, action: (stop: AbortSignal) => Promise<Result>): Promise<Result> {
    const { root } = await repositoryOf(dir);
    return this.#mutations.run(root, async () => {
      const controller = new AbortController();
      const work = action(controller.signal);
      this.#running.set(root, { controller, work });
      try {
        return await work;
      } finally {
        this.#running.delete(root);
      }
    });
  }

  /** Stops a commit or push in this working tree, as Ctrl+C would; of another workbench only a commit. */
  async stop(dir: string): Promise<void> {
    const { root, gitDir } = await repositoryOf(dir);
    const running = this.#running.get(root);
    const other = running ? undefined : commitElsewhere(gitDir);
    running?.controller.abort();
    if (other) askToStop(other);
  }

  /** Settles when no commit or push is running. `impatience` stops them. */
  async finish(impatience: AbortSignal): Promise<void> {
    impatience.addEventListener("abort", () => {
      for (const { controller } of this.#running.values()) controller.abort();
    });
    while (this.#running.size > 0) {
      await Promise.allSettled([...this.#running.values()].map(({ work }) => work));
    }
  }

  /**
   * Selects changes for a commit, whose hooks may take long. Until it has ended, `committing` answers the state from
   * before.
   */
  async commit<Result>(dir: string, task: (worktree: Worktree) => Promise<Result>): Promise<Result> {
    const { root } = await repositoryOf(dir);
    this.#committing.add(root);
    try {
      return await this.select(dir, task);
    } finally {
      this.#committing.delete(root);
    }
  }

  async committing(dir: string): Promise<RepositoryState | undefined> {
    const { root } = await repositoryOf(dir);
    return this.#committing.has(root) ? this.#seen.get(root) : undefined;
  }

  async isCommittedElsewhere(dir: string): Promise<boolean> {
    return commitElsewhere((await repositoryOf(dir)).gitDir) !== undefined;
  }

  async look(worktree: Worktree): Promise<RepositoryState> {
    // Before reading, so that changes during the read are reported too.
    this.#watch?.add(worktree);
    const state = await readState(worktree);
    this.#seen.delete(worktree.root);
    this.#seen.set(worktree.root, state);
    const [oldest] = this.#seen.keys();
    if (this.#seen.size > MOST_REMEMBERED && oldest) this.#seen.delete(oldest);
    return state;
  }

  /** The state for a snapshot if it is the last one, else the present state. */
  async stateOf(worktree: Worktree, snapshot: string): Promise<RepositoryState> {
    const seen = this.#seen.get(worktree.root);
    return seen?.scope.snapshot === snapshot ? seen : this.look(worktree);
  }
}

async function repositoryOf(dir: string): Promise<RepositoryFolders> {
  const folders = await repositoryFolders(dir);
  if (!folders) {
    const refusal = await repositoryRefusal(dir);
    throw new Error(refusal ?? t("A pasta não é um repositório Git.", "The folder is not a Git repository."));
  }
  return { ...folders, root: realpathSync(folders.root) };
}
