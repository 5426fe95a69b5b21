import { existsSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { readBoundedFile } from "../../files/bounded-read.ts";
import {
  type RepositoryFolders,
  repositoryFolders,
  repositoryRefusal,
  withoutOwnFilters,
} from "../repository.ts";
import { mayHaveLeftovers, settleLeftovers } from "./leftovers.ts";
import { type RepositoryState, readState } from "./repository-state.ts";
import type { Worktree } from "./selection-git.ts";
import { TaskQueue } from "./task-queue.ts";

const MOST_REMEMBERED = 8;

/** The working trees in which something is selected, committed or published. */
export class Worktrees {
  readonly #selections = new TaskQueue();
  readonly #mutations = new TaskQueue();
  /** As they were when somebody looked last, by their root. */
  readonly #seen = new Map<string, RepositoryState>();

  /** Gives the task the working tree that holds `dir`, with no other selection at work in it. */
  async select<Result>(dir: string, task: (worktree: Worktree) => Promise<Result>): Promise<Result> {
    const folders = await repositoryOf(dir);
    const { root, gitDir } = folders;
    const quiet = mayFilter(folders) ? await withoutOwnFilters(dir) : {};
    return this.#selections.run(root, async () => {
      await settleLeftovers(gitDir);
      return task({ root, gitDir, quiet });
    });
  }

  /** Ends what a killed host left half done: until then nobody can commit there, not even by hand. */
  async settle(folders: readonly string[]): Promise<void> {
    const settled = folders.map(async (folder) => {
      if (mayHaveLeftovers(folder)) await this.select(folder, async () => {});
    });
    // What can't be settled now is when somebody looks at the changes, who is told why.
    await Promise.allSettled(settled);
  }

  /** Commits, pushes and new pull requests of one working tree follow one another. */
  async mutate<Result>(dir: string, action: () => Promise<Result>): Promise<Result> {
    const { root } = await repositoryOf(dir);
    return this.#mutations.run(root, action);
  }

  async look(worktree: Worktree): Promise<RepositoryState> {
    const state = await readState(worktree);
    this.#seen.delete(worktree.root);
    this.#seen.set(worktree.root, state);
    const [oldest] = this.#seen.keys();
    if (this.#seen.size > MOST_REMEMBERED && oldest) this.#seen.delete(oldest);
    return state;
  }

  /** The state that the snapshot stands for, if it was the last; else how things are now. */
  async stateOf(worktree: Worktree, snapshot: string): Promise<RepositoryState> {
    const seen = this.#seen.get(worktree.root);
    return seen?.scope.snapshot === snapshot ? seen : this.look(worktree);
  }
}

/** Few repositories have settings for filters of their own, and to see that takes no git. */
function mayFilter({ gitDir, commonGitDir }: RepositoryFolders): boolean {
  return [join(commonGitDir, "config"), join(gitDir, "config.worktree")].some((file) => {
    const text = existsSync(file) ? readBoundedFile(file, () => true)?.toString("utf8") : "";
    return text === undefined || /filter|include/i.test(text);
  });
}

async function repositoryOf(dir: string): Promise<RepositoryFolders> {
  const folders = await repositoryFolders(dir);
  if (!folders) {
    const refusal = await repositoryRefusal(dir);
    throw new Error(refusal ?? t("A pasta não é um repositório Git.", "The folder is not a Git repository."));
  }
  return { ...folders, root: realpathSync(folders.root) };
}
