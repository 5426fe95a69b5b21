import { type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { GitPrep } from "../../../../shared/git/repo-info.ts";
import type { Host } from "../../../host/bridge.ts";

/** On which branch a new session works, and whether in a copy of the folder. */
export interface GitChoice {
  /** Empty for a folder without Git. */
  readonly branches: ReadonlySignal<readonly string[]>;
  readonly current: ReadonlySignal<string>;
  readonly base: Signal<string>;
  readonly isSeparate: ReadonlySignal<boolean>;
  readonly newBranch: Signal<string>;
  /** Why the new branch cannot be called so. */
  readonly problem: ReadonlySignal<string>;
  read(folder: string): void;
  separate(isSeparate: boolean): void;
  check(): Promise<void>;
  chosen(): GitPrep | undefined;
}

export function createGitChoice(host: Host): GitChoice {
  const branches = signal<readonly string[]>([]);
  const current = signal("");
  const base = signal("");
  const isSeparate = signal(false);
  const newBranch = signal("");
  const problem = signal("");
  let cwd = "";

  const read = async (folder: string) => {
    cwd = folder;
    branches.value = [];
    newBranch.value = "";
    problem.value = "";
    if (folder === "") return;
    const [{ repo }, known] = await Promise.all([
      host.request("git/info", { cwd: folder }),
      host.request("git/branches", { cwd: folder }),
    ]);
    // Another folder may have been chosen meanwhile.
    if (cwd !== folder || !repo) return;
    branches.value = known.branches;
    current.value = repo.currentBranch;
    base.value = repo.currentBranch;
    if (isSeparate.peek()) await suggest(folder);
  };
  const suggest = async (folder: string) => {
    const { branch } = await host.request("git/suggest", { cwd: folder });
    if (cwd === folder && newBranch.peek() === "") newBranch.value = branch;
  };

  return {
    branches,
    current,
    base,
    isSeparate,
    newBranch,
    problem,
    read: (folder) => void read(folder).catch(() => undefined),
    separate(wanted) {
      isSeparate.value = wanted;
      if (wanted) void suggest(cwd).catch(() => undefined);
    },
    async check() {
      const name = newBranch.peek();
      const answer = await host.request("git/validateBranch", { cwd, name });
      if (newBranch.peek() === name) problem.value = answer.ok ? "" : answer.reason;
    },
    chosen() {
      if (branches.peek().length === 0) return undefined;
      if (isSeparate.peek()) {
        return { worktree: true, branch: newBranch.peek().trim(), baseBranch: base.peek() };
      }
      return base.peek() === current.peek() ? undefined : { worktree: false, branch: base.peek() };
    },
  };
}
