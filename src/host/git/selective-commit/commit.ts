import { linkSync, realpathSync, unlinkSync, writeFileSync } from "node:fs";
import { type FileHandle, open, readFile, rename, rm, unlink, writeFile } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type {
  CommitPreview,
  CommitResult,
  CommitScope,
  CommitSelectionItem,
} from "../../../shared/git/commit-selection.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { flushed } from "../../files/private-file.ts";
import { callHook, guardedHooks, ownHooks } from "./guarded-hooks.ts";
import {
  COMMITTED_FILE,
  fileIdentity,
  fillNote,
  GIT_FILE,
  hearStop,
  keepAlive,
  LOCK_FILE,
  operationFolder,
  releaseBranch,
  removeOperation,
  reserveNote,
} from "./leftovers.ts";
import {
  indexPath,
  type PreparedIndex,
  prepareIndex,
  readLiveIndex,
  validateSelection,
  type WrittenIndex,
  writeAged,
} from "./private-index.ts";
import { type RepositoryState, readState } from "./repository-state.ts";
import { git, gitError, staleMessage, tryGit, type Worktree } from "./selection-git.ts";
import type { Worktrees } from "./worktrees.ts";

const MAX_PREVIEW_CHARS = 200_000;
/** Notebooks have whole pictures in single lines, which would leave no room for the changes after them. */
const MAX_PREVIEW_LINE = 2000;
const LONG_LINE = new RegExp(`^(.{${MAX_PREVIEW_LINE}}).+$`, "gmu");
const MAX_MESSAGE_CHARS = 100_000;
const TIDY_AFTER_MS = 2000;

export async function readCommitScope(worktrees: Worktrees, dir: string): Promise<CommitScope> {
  const committing = await worktrees.committing(dir);
  const { scope } = committing ?? (await worktrees.select(dir, (worktree) => worktrees.look(worktree)));
  const folder = relative(scope.repoRoot, realpathSync(dir)).replaceAll(sep, "/");
  const isCommitting = committing !== undefined || (await worktrees.isCommittedElsewhere(dir));
  return { ...scope, folder, ...(isCommitting && { isCommitting }) };
}

/** Tells what a commit of the selection would change. */
export function previewCommitSelection(
  worktrees: Worktrees,
  dir: string,
  snapshot: string,
  selection: readonly CommitSelectionItem[],
): Promise<CommitPreview> {
  return worktrees.select(dir, async (worktree) => {
    const state = await worktrees.stateOf(worktree, snapshot);
    validateSelection(state, snapshot, selection);
    const folder = await operationFolder(worktree.gitDir, "preview");
    try {
      const index = join(folder, "index");
      await prepareIndex(worktree, state, selection, index, false);
      const { head } = state.scope;
      const [diff] = await Promise.all([
        tryGit(
          worktree,
          [
            ...["-c", "diff.suppressBlankEmpty=false"],
            ...["diff", "--cached", "--no-ext-diff", "--no-textconv", "--no-color", "--find-renames"],
            ...(head === null ? [] : [head]),
            "--",
          ],
          { index, truncateStdout: true, printsFiles: true },
        ),
        expectUnchanged(worktree, state),
      ]);
      if (!diff.ok) throw gitError(diff);
      const patch = diff.stdout.replace(LONG_LINE, "$1…");
      const truncated = diff.stdoutTruncated === true || patch.length > MAX_PREVIEW_CHARS;
      return { patch: patch.slice(0, MAX_PREVIEW_CHARS), truncated };
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  });
}

async function expectUnchanged(worktree: Worktree, { scope }: RepositoryState): Promise<void> {
  const now = await readState(worktree);
  if (now.scope.snapshot !== scope.snapshot) throw new Error(staleMessage());
}

/**
 * Commits exactly the selected versions to the current branch; other staged changes stay staged. Never throws, since
 * there may be a commit although a later step failed.
 */
export async function commitSelected(
  worktrees: Worktrees,
  dir: string,
  snapshot: string,
  selection: readonly CommitSelectionItem[],
  message: string,
  stop?: AbortSignal,
): Promise<CommitResult> {
  try {
    return await worktrees.commit(dir, async (worktree) => {
      const state = await worktrees.stateOf(worktree, snapshot);
      validateSelection(state, snapshot, selection);
      if (message.trim() === "" || message.includes("\0") || message.length > MAX_MESSAGE_CHARS) {
        throw new Error(t("Digite uma mensagem de commit válida.", "Enter a valid commit message."));
      }
      const folder = await operationFolder(worktree.gitDir, "selection");
      let lock: IndexLock;
      try {
        lock = await IndexLock.take(worktree, folder);
      } catch (error) {
        await rm(folder, { recursive: true, force: true });
        throw error;
      }
      return commitLocked({ worktree, state, selection, message, folder, lock, stop });
    });
  } catch (error) {
    return { committed: false, error: errorMessage(error) };
  }
}

interface Prepared {
  worktree: Worktree;
  state: RepositoryState;
  selection: readonly CommitSelectionItem[];
  message: string;
  folder: string;
  lock: IndexLock;
  stop: AbortSignal | undefined;
}

async function commitLocked(prepared: Prepared): Promise<CommitResult> {
  const { state, folder, lock } = prepared;
  const committed = join(folder, COMMITTED_FILE);
  const began = Date.now();
  const signOfLife = keepAlive(folder);
  const stopping = new AbortController();
  const hearing = hearStop(folder, () => stopping.abort());
  const stop = AbortSignal.any([stopping.signal, ...(prepared.stop ? [prepared.stop] : [])]);
  let sha: string | undefined;
  const problems: string[] = [];
  try {
    const run = await runCommit({ ...prepared, stop });
    sha =
      (await textOf(committed)) ??
      (run.ok ? (await git(prepared.worktree, ["rev-parse", "HEAD"])).trim() : undefined);
    if (sha === undefined) throw gitError(run);
    if (!run.ok) problems.push(gitError(run).message);
    await lock.install();
    problems.push(...(await run.afterwards()));
  } catch (error) {
    sha ??= await textOf(committed);
    problems.push(errorMessage(error));
  }
  clearInterval(signOfLife);
  clearInterval(hearing);
  try {
    await lock.release();
    if (sha === undefined) await releaseBranch(prepared.worktree.gitDir, began);
    await removeOperation(folder);
  } catch (error) {
    problems.push(
      t(
        "Não foi possível remover todos os arquivos temporários do commit.",
        "Some temporary commit files could not be removed.",
      ),
      errorMessage(error),
    );
  }
  if (sha !== undefined) tidySoon(prepared.worktree);
  return {
    committed: sha !== undefined,
    ...(sha !== undefined && { sha, branch: state.scope.branch }),
    ...(problems.length > 0 && { error: problems.join("\n") }),
  };
}

/** The repositories in which git will tidy up, by their folder. */
const untidy = new Map<string, NodeJS.Timeout>();

/** Waits, since the person often pushes or commits again at once. */
function tidySoon(worktree: Worktree): void {
  const { root } = worktree;
  clearTimeout(untidy.get(root));
  const tidy = () => {
    untidy.delete(root);
    void tidyUp(worktree);
  };
  untidy.set(root, setTimeout(tidy, TIDY_AFTER_MS).unref());
}

/**
 * Has git pack what has gathered in the repository, as it does after a commit by hand. Each request leaves snapshots
 * there: after years, thousands of small files would slow git down.
 */
async function tidyUp(worktree: Worktree): Promise<void> {
  const { stdout } = await tryGit(worktree, ["config", "--type=bool", "--get", "maintenance.auto"]);
  if (stdout.trim() !== "false")
    await tryGit(worktree, ["gc", "--auto", "--quiet"], { chosen: true, runsHooks: true });
}

async function runCommit({ worktree, state, selection, message, folder, lock, stop }: Prepared) {
  const { branch, head } = state.scope;
  const index = join(folder, "index");
  const messageFile = join(folder, "message");
  const [prepared, hooks, others] = await Promise.all([
    prepareIndex(worktree, state, selection, index, true),
    git(worktree, ["rev-parse", "--git-path", "hooks"], { chosen: true }),
    tryGit(worktree, ["config", "--get-regexp", "^hook\\."], { chosen: true }),
    writeFile(messageFile, message),
    reserveNote(join(folder, GIT_FILE)),
    reserveNote(join(folder, COMMITTED_FILE)),
  ]);
  const own = await ownHooks(resolve(worktree.root, hooks.replace(/\r?\n$/, "")), others.ok);
  const tree = async () => (await git(worktree, ["write-tree"], { index })).trim();
  const [wrappers] = await Promise.all([
    guardedHooks(own, { folder, branch, head, tree }),
    lock.write(prepared),
    expectUnchanged(worktree, state),
  ]);
  const run = await tryGit(
    worktree,
    // Git tidies up afterwards: now it could remove objects that only the present index refers to.
    ["-c", `core.hooksPath=${wrappers}`, "-c", "maintenance.auto=false", "commit", "--file", messageFile],
    {
      ...{ index, chosen: true, runsHooks: true, stop },
      started: (pid) => fillNote(join(folder, GIT_FILE), String(pid)),
    },
  );
  return {
    ...run,
    /** The repository's own last hook runs after the index has been updated. */
    afterwards: async () => {
      if (!own.names.includes("post-commit")) return [];
      // Older versions of git have no command to run a hook.
      const alias = `alias.after-commit=!${callHook(own.folder, "post-commit")}`;
      const hook = await tryGit(worktree, ["-c", alias, "after-commit"], {
        ...{ chosen: true, runsHooks: true, stop },
      });
      if (hook.ok) return [];
      return [
        t(
          "O commit foi criado, mas o hook post-commit falhou.",
          "The commit was created, but the post-commit hook failed.",
        ),
        gitError(hook).message,
      ];
    },
  };
}

/** Even `git status` locks the index while it looks, and a terminal may run it for each prompt. */
const LOCKED_FOR_MS = 2000;
const LOOK_MS = 50;

/** Git's own lock for the index: other programs that want to change it wait or fail. */
class IndexLock {
  readonly #worktree: Worktree;
  readonly #path: string;
  readonly #file: FileHandle;
  readonly #identity: string | null;
  #live: WrittenIndex | null = null;
  #isInstalled = false;

  static async take(worktree: Worktree, folder: string): Promise<IndexLock> {
    const path = `${indexPath(worktree)}.lock`;
    const end = performance.now() + LOCKED_FOR_MS;
    const attempt = async (): Promise<FileHandle> => {
      try {
        return await createNoted(path, folder);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EEXIST" || performance.now() >= end) throw error;
        await delay(LOOK_MS);
        return attempt();
      }
    };
    const file = await attempt().catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "EEXIST") throw error;
      throw new Error(
        t(
          "Outra operação está usando o índice Git. Tente novamente quando ela terminar.",
          "Another operation is using the Git index. Try again when it finishes.",
        ),
      );
    });
    return new IndexLock(worktree, path, file);
  }

  private constructor(worktree: Worktree, path: string, file: FileHandle) {
    this.#worktree = worktree;
    this.#path = path;
    this.#file = file;
    this.#identity = fileIdentity(path);
  }

  async write({ live, next }: PreparedIndex): Promise<void> {
    this.#live = live;
    // In a shared repository, others must still be able to read the index.
    await this.#file.chmod(next.mode);
    await writeAged(this.#file, next);
    await this.#file.sync();
  }

  /** Replaces the index by the new one; throws when it has changed since the commit began. */
  async install(): Promise<void> {
    const now = await readLiveIndex(this.#worktree);
    if (now && this.#live ? !now.bytes.equals(this.#live.bytes) : now !== this.#live) {
      throw new Error(
        t(
          "O commit foi criado, mas o índice foi alterado externamente. Revise o staging pelo terminal.",
          "The commit was created, but the index changed externally. Review staging from the terminal.",
        ),
      );
    }
    if (!this.#isOwned()) {
      throw new Error(
        t(
          "O commit foi criado, mas o bloqueio do índice mudou. Revise o staging pelo terminal.",
          "The commit was created, but the index lock changed. Review staging from the terminal.",
        ),
      );
    }
    await this.#file.close();
    await rename(this.#path, indexPath(this.#worktree));
    this.#isInstalled = true;
    // A commit that was reported as made survives a power failure.
    await flushed(this.#worktree.gitDir, "r");
  }

  async release(): Promise<void> {
    if (this.#isInstalled) return;
    await this.#file.close().catch(() => {});
    if (this.#isOwned()) await unlink(this.#path);
  }

  #isOwned(): boolean {
    return this.#identity !== null && fileIdentity(this.#path) === this.#identity;
  }
}

/**
 * Creates the lock file. Its identity is noted in the folder before it becomes the lock, so that a killed host never
 * leaves a lock that can't be recognised.
 */
async function createNoted(path: string, folder: string): Promise<FileHandle> {
  const draft = join(folder, "lock-file");
  // Flushed, since the lock is too: after a power failure it would stay for good.
  const note = (created: string) =>
    writeFileSync(join(folder, LOCK_FILE), fileIdentity(created) ?? "", { flush: true });
  const file = await open(draft, "w", 0o600);
  try {
    note(draft);
    linkSync(draft, path);
    return file;
  } catch (error) {
    await file.close();
    const { code = "" } = error as NodeJS.ErrnoException;
    if (!["EPERM", "ENOTSUP", "EOPNOTSUPP", "ENOSYS"].includes(code)) throw error;
  }
  // Some drives don't support hard links.
  const direct = await open(path, "wx", 0o600);
  try {
    note(path);
    return direct;
  } catch (error) {
    await direct.close();
    unlinkSync(path);
    throw error;
  }
}

async function textOf(path: string): Promise<string | undefined> {
  try {
    return (await readFile(path, "utf8")).trim() || undefined;
  } catch {
    return undefined;
  }
}
