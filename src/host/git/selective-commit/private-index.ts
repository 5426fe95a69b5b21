import { type FileHandle, lstat, readFile, stat, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { CommitSelectionItem } from "../../../shared/git/commit-selection.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { entryAt } from "../../files/entry-at.ts";
import type { RepositoryState } from "./repository-state.ts";
import { about, safePath } from "./safe-path.ts";
import { git, staleMessage, type Worktree } from "./selection-git.ts";
import type { StatusEntry } from "./status.ts";

const MAX_ITEMS = 1000;
const NEW_INDEX_MODE = 0o644;

/** Throws unless exactly this selection can be committed from the state that the person saw. */
export function validateSelection(
  { scope, entries }: RepositoryState,
  snapshot: string,
  selection: readonly CommitSelectionItem[],
): void {
  if (scope.blockedReason) throw new Error(scope.blockedReason);
  if (snapshot !== scope.snapshot) throw new Error(staleMessage());
  if (selection.length < 1 || selection.length > MAX_ITEMS) {
    throw new Error(
      t("Selecione de 1 a 1.000 arquivos para o commit.", "Select between 1 and 1,000 files to commit."),
    );
  }
  const chosen = new Set<string>();
  for (const { path, source } of selection) {
    const entry = entries.get(path);
    if (!entry || chosen.has(path) || !hasVersion(entry, source)) {
      throw new Error(
        t(
          "A seleção é inválida. Atualize os arquivos e tente novamente.",
          "The selection is invalid. Refresh the files and try again.",
        ),
      );
    }
    if (entry.submodule) {
      throw about(
        path,
        t(
          "Faça commit das alterações em submódulos pelo terminal.",
          "Commit submodule changes from the terminal.",
        ),
      );
    }
    chosen.add(path);
  }
  // Git's commands only take valid text as paths, so such a file could not be included or excluded as chosen.
  const unnamable = [...entries.values()].find(
    ({ path, staged }) => (staged || chosen.has(path)) && path.includes("\uFFFD") && !isThere(scope, path),
  );
  if (!unnamable) return;
  throw about(
    unnamable.path,
    t(
      "O nome deste arquivo não está em UTF-8. Renomeie-o ou faça o commit dele pelo terminal.",
      "This file's name is not in UTF-8. Rename it, or commit it from the terminal.",
    ),
  );
}

/** Or the name really contains this character. */
const isThere = ({ repoRoot }: RepositoryState["scope"], path: string) =>
  entryAt(join(repoRoot, path)) !== undefined;

function hasVersion(entry: StatusEntry, source: string): boolean {
  if (source === "staged") return entry.staged;
  return source === "workingTree" && (entry.unstaged || entry.untracked);
}

/** The paths affected by a change: a rename removes its source, a copy does not. */
function touchedPaths({ path, from, indexStatus, worktreeStatus }: StatusEntry): string[] {
  return from && (indexStatus === "R" || worktreeStatus === "R") ? [path, from] : [path];
}

/** An index and the time at which git wrote it. */
export interface WrittenIndex {
  bytes: Buffer;
  mode: number;
  writtenAt: number;
}

export interface PreparedIndex {
  /** The repository's present index, which is not changed; null when there is none. */
  live: WrittenIndex | null;
  /** The new index for the repository after the commit. */
  next: WrittenIndex;
}

/**
 * Creates an index with the last commit and the selected versions. The repository's own filters only run when the
 * person has chosen to commit.
 */
export async function prepareIndex(
  worktree: Worktree,
  { entries }: RepositoryState,
  selection: readonly CommitSelectionItem[],
  index: string,
  isChosen: boolean,
): Promise<PreparedIndex> {
  // A copy contains the files' times, so that git need not read all of them again.
  const live = await readLiveIndex(worktree);
  if (live) await writeAged(index, live);
  else await git(worktree, ["read-tree", "--empty"], { index });

  const chosen = new Set(selection.map(({ path }) => path));
  const foldersOfChosen = new Set([...chosen].flatMap(foldersOf));
  const touched = new Set<string>();
  const fromDisk: string[] = [];
  for (const { path, source } of selection) {
    const entry = entries.get(path);
    if (!entry) continue;
    for (const one of touchedPaths(entry)) touched.add(one);
    if (source === "staged") continue;
    if (await isFolder(safePath(worktree.root, path))) {
      // Git removes the file that a folder has replaced when it adds a file of that folder.
      if (foldersOfChosen.has(path)) continue;
      throw new Error(
        t(
          "Selecione os arquivos dentro da pasta individualmente.",
          "Select files inside the folder individually.",
        ),
      );
    }
    fromDisk.push(path);
    // If the source was selected too, it has its own version.
    if (entry.from && entry.worktreeStatus === "R" && !chosen.has(entry.from)) fromDisk.push(entry.from);
  }
  if (fromDisk.length > 0) {
    await git(worktree, ["update-index", "--add", "--remove", "--replace", "-z", "--stdin"], {
      index,
      input: fromDisk,
      chosen: isChosen,
    });
  }
  const next = await readWritten(index);
  const others = unstaged([...entries.values()], touched);
  if (others) await git(worktree, ["update-index", "-z", "--index-info"], { index, input: others });
  return { live, next: { ...next, mode: live?.mode ?? NEW_INDEX_MODE } };
}

/** The input for git that removes staged changes outside of the selection. */
function unstaged(entries: readonly StatusEntry[], touched: ReadonlySet<string>): string {
  const aboveTouched = new Set([...touched].flatMap(foldersOf));
  // If a folder has replaced a file or the reverse, both can't be in the same commit.
  const isFree = (path: string) =>
    !touched.has(path) && !aboveTouched.has(path) && !foldersOf(path).some((folder) => touched.has(folder));
  const removed: string[] = [];
  const restored: string[] = [];
  for (const { path, from, indexStatus, staged, committed, indexedId } of entries) {
    if (!staged || touched.has(path)) continue;
    const before = indexStatus === "R" ? from : from ? undefined : path;
    if (before !== path || !committed) removed.push(`0 ${indexedId}\t${path}\0`);
    if (before && committed && isFree(before))
      restored.push(`${committed.mode} ${committed.id}\t${before}\0`);
  }
  return [...removed, ...restored].join("");
}

function foldersOf(path: string): string[] {
  const parts = path.split("/");
  return parts.slice(1).map((_, index) => parts.slice(0, index + 1).join("/"));
}

export const indexPath = ({ gitDir }: Worktree) => join(gitDir, "index");

export async function readLiveIndex(worktree: Worktree): Promise<WrittenIndex | null> {
  return readWritten(indexPath(worktree)).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
}

async function readWritten(path: string): Promise<WrittenIndex> {
  const { mtimeMs, mode } = await stat(path);
  return { bytes: await readFile(path), mode: mode & 0o777, writtenAt: mtimeMs };
}

/**
 * Writes an index with its original time or slightly earlier: git reads files again that changed after their index,
 * since their recorded times prove nothing.
 */
export async function writeAged(to: string | FileHandle, { bytes, writtenAt }: WrittenIndex): Promise<void> {
  const seconds = (Math.floor(writtenAt) - 1) / 1000;
  await writeFile(to, bytes);
  await (typeof to === "string" ? utimes(to, seconds, seconds) : to.utimes(seconds, seconds));
}

async function isFolder(path: string): Promise<boolean> {
  const status = await lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT" || error.code === "ENOTDIR") return undefined;
    throw error;
  });
  return status?.isDirectory() === true;
}
