import { createHash, randomUUID } from "node:crypto";
import { type BigIntStats, existsSync, lstatSync, statSync } from "node:fs";
import { constants, copyFile, readdir, rename, rm, stat, utimes } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { asArray, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { readBoundedFile } from "../../files/bounded-read.ts";
import { writePrivateFile } from "../../files/private-file.ts";
import type { GitResult } from "../command/git-result.ts";
import { type GitRunOptions, runGit } from "../command/run-git.ts";
import type { RepositoryFolders } from "../repository.ts";

export const CAPTURE_TIMEOUT_MS = 30_000;
/** An untracked file beyond it would be copied into the repository again and again. */
export const MAX_UNTRACKED_BYTES = 100 * 1024 * 1024;
const ABANDONED_AFTER_MS = 2000;
const ABANDONED_INDEX_MS = 60 * 60 * 1000;
/** Looking at more of them would take longer than to begin anew. */
const MAX_WATCHED_FOLDERS = 5000;
const MAX_NOTES_BYTES = 8 * 1024 * 1024;
/** What decides how git takes other files. */
const RULE_FILES = [".gitignore", ".gitattributes"];

/** The working tree as git can hold it. */
export interface WorkingTree extends CommittedTree {
  /** Files that it does not hold: git can't take them, or they are too large for a copy at each turn. */
  leftOut: string[];
}

interface CommittedTree {
  tree: string;
  commit: string;
}

const IDENTITY = {
  GIT_AUTHOR_NAME: "vorq",
  GIT_AUTHOR_EMAIL: "checkpoint@vorq.local",
  GIT_COMMITTER_NAME: "vorq",
  GIT_COMMITTER_EMAIL: "checkpoint@vorq.local",
};

/** Git over an index of our own that holds the whole working tree. */
type IndexedGit = (args: readonly string[], options?: GitRunOptions) => Promise<GitResult>;

/**
 * A commit of all files that git does not ignore, under no ref yet. The person's own index stays as it is. The one made
 * for this is kept for the next time, which then reads only what has changed since.
 */
export async function commitWorkingTree(
  repository: RepositoryFolders,
  message: string,
): Promise<WorkingTree | null> {
  const { root, gitDir } = repository;
  const index = join(gitDir, `vorq-checkpoint-${randomUUID()}.index`);
  const git: IndexedGit = (args, options) => {
    // The person's wish to be warned of line endings is about their own commits.
    const quiet = ["-c", "core.safecrlf=false", ...args];
    return runGit(quiet, root, CAPTURE_TIMEOUT_MS, { ...IDENTITY, GIT_INDEX_FILE: index }, options);
  };
  try {
    // Git may have tidied away what only the kept index still names: then it is of no use either.
    for (const prepare of [takeKept, beginAnew]) {
      const kept = await prepare(repository, index, git);
      const committed = kept && (kept.last ?? (await commit(git, message)));
      if (!kept || !committed) continue;
      await keep(repository, index, { ...kept, last: committed });
      return { ...committed, leftOut: kept.leftOut };
    }
    return null;
  } finally {
    await rm(index, { force: true }).catch(() => {});
    // Left behind by a git that was stopped.
    await rm(`${index}.lock`, { force: true }).catch(() => {});
  }
}

async function commit(git: IndexedGit, message: string): Promise<CommittedTree | null> {
  const written = await git(["write-tree"]);
  const tree = written.stdout.trim();
  if (!written.ok || tree === "") return failed("write-tree", written);
  const committed = await git(["commit-tree", tree, "-m", message]);
  const name = committed.stdout.trim();
  return committed.ok && name !== "" ? { tree, commit: name } : failed("commit-tree", committed);
}

/** What has to be as it was for the kept index to be of use. */
interface Kept {
  /** The commit that was made of the index, as long as nothing has changed since. */
  last?: CommittedTree;
  leftOut: string[];
  /** The folders that lead to untracked files: a new rule in one of them may concern these. */
  folders: string[];
  /** Where the person keeps rules for all repositories. */
  rules: string[];
}

const keptIndex = ({ gitDir }: RepositoryFolders) => join(gitDir, "vorq-checkpoint.kept");
const keptNotes = ({ gitDir }: RepositoryFolders) => join(gitDir, "vorq-checkpoint.json");

/** Brings the kept index up to date; null when there is none that can be trusted. */
async function takeKept(repository: RepositoryFolders, index: string, git: IndexedGit): Promise<Kept | null> {
  const { root } = repository;
  const notes = readNotes(keptNotes(repository));
  if (!notes || notes.stamp !== stampOf(repository, notes.kept)) return null;
  try {
    // Whoever takes it away has it alone; another snapshot at the same time begins anew.
    await rename(keptIndex(repository), index);
  } catch {
    return null;
  }
  const { last, ...kept } = notes.kept;
  const args = ["ls-files", "--others", "--modified", "--deleted", "--exclude-standard", "-t", "-z"];
  const listed = await git(args);
  if (!listed.ok) return null;
  const changed = new Set<string>();
  const folders = new Set(kept.folders);
  for (const line of listed.stdout.split("\0").filter(Boolean)) {
    const path = line.slice(2);
    const size = sizeOf(join(root, path));
    if (kept.leftOut.includes(path) && size > MAX_UNTRACKED_BYTES) continue;
    // A new rule, a repository inside this one, a name that is no text: what these mean only a new beginning tells.
    const isPlain = !RULE_FILES.includes(basename(path)) && !/\/$|\uFFFD/.test(path);
    if (!isPlain || size > MAX_UNTRACKED_BYTES) return null;
    changed.add(path);
    if (line.startsWith("?")) for (const folder of foldersAbove(path)) folders.add(folder);
  }
  if (changed.size > 0) {
    const input = [...changed].map((path) => `${path}\0`).join("");
    const updated = await git(["update-index", "--add", "--remove", "--replace", "-z", "--stdin"], { input });
    if (!updated.ok) return null;
  }
  const isSame = changed.size === 0 && last && stands(repository, last.commit);
  return { ...kept, folders: [...folders], ...(isSame && { last }) };
}

/** False also for one that git has packed: then it is made again. */
function stands({ commonGitDir }: RepositoryFolders, commit: string): boolean {
  return existsSync(join(commonGitDir, "objects", commit.slice(0, 2), commit.slice(2)));
}

async function beginAnew(
  { root, gitDir, commonGitDir }: RepositoryFolders,
  index: string,
  git: IndexedGit,
): Promise<Kept | null> {
  const began = Date.now();
  await rm(index, { force: true }).catch(() => {});
  await removeAbandoned(gitDir);
  await copyIndex(join(gitDir, "index"), index);
  const [{ large, folders }, excludes] = await Promise.all([
    prepareIndex(root, git),
    git(["config", "--type=path", "--get", "core.excludesFile"]),
  ]);
  const leftOut = new Set(large);
  let added = await addAll(git, leftOut);
  for (let refused = refusedFiles(added, leftOut); refused.length > 0; ) {
    // The rest of the project is not to go without a way back.
    for (const path of refused) leftOut.add(path);
    added = await addAll(git, leftOut);
    refused = refusedFiles(added, leftOut);
  }
  if (!added.ok && !isOnlyUnborn(added.stderr)) {
    if (added.timedOut) await removeAbandonedPacks(join(commonGitDir, "objects"), began);
    return failed("add", added);
  }
  const rules = excludes.ok ? [excludes.stdout.trim()] : [];
  return { leftOut: [...leftOut], folders: [...folders], rules };
}

/**
 * The copy spares git from reading every file again. It must be as old as the original: git looks into a file
 * of unchanged size only when the file is not older than the index.
 */
async function copyIndex(live: string, copy: string): Promise<void> {
  try {
    const { atime, mtime } = await stat(live);
    await copyFile(live, copy, constants.COPYFILE_FICLONE);
    await utimes(copy, atime, mtime);
  } catch {
    // Without an index, or with one that changes at this moment, git starts from none.
    await rm(copy, { force: true }).catch(() => {});
  }
}

/**
 * Has git look also at files that it was told to take for unchanged, unless they are not there. Answers the untracked
 * files that are too large, and the folders that lead to all untracked ones.
 */
async function prepareIndex(
  root: string,
  git: IndexedGit,
): Promise<{ large: string[]; folders: Set<string> }> {
  // The untracked ones come first, so that the limit of the output costs them last.
  const args = ["ls-files", "--others", "--cached", "-v", "--exclude-standard", "-z"];
  const listed = await git(args, { truncateStdout: true });
  const large: string[] = [];
  const marked: string[] = [];
  const folders = new Set<string>();
  for (const [index, line] of listed.stdout.split("\0").entries()) {
    // The host does other things meanwhile.
    if (index % 2000 === 1999) await new Promise((resolve) => setImmediate(resolve));
    const path = line.slice(2);
    if (line.startsWith("? ")) {
      if (sizeOf(join(root, path)) > MAX_UNTRACKED_BYTES) large.push(path);
      for (const folder of foldersAbove(path)) folders.add(folder);
    } else if (/^[a-zS] /.test(line) && existsSync(join(root, path))) marked.push(path);
  }
  const input = marked.map((path) => `${path}\0`).join("");
  for (const mark of marked.length > 0 ? ["--no-skip-worktree", "--no-assume-unchanged"] : []) {
    await git(["update-index", mark, "-z", "--stdin"], { input });
  }
  return { large, folders };
}

/** 0 for what is no file, or is there no more. */
function sizeOf(path: string): number {
  const stats = statsOf(path);
  return stats?.isFile() ? Number(stats.size) : 0;
}

function statsOf(path: string, look = lstatSync): BigIntStats | undefined {
  try {
    return look(path, { bigint: true });
  } catch {
    return undefined;
  }
}

async function addAll(git: IndexedGit, leftOut: ReadonlySet<string>): Promise<GitResult> {
  const add = (...options: string[]) => {
    const args = ["add", "-A", ...options];
    if (leftOut.size === 0) return git(args);
    const input = [".", ...[...leftOut].map((path) => `:(top,exclude,literal)${path}`)].join("\0");
    return git([...args, "--pathspec-from-file=-", "--pathspec-file-nul"], { input });
  };
  const added = await add();
  // Files beside a sparse checkout count too. An older git takes them as they are and doesn't know the option.
  if (!added.ok && added.stderr.includes("sparse-checkout")) return add("--sparse");
  // git leaves such a repository out.
  return !added.ok && isOnlyUnborn(added.stderr) ? add("--ignore-errors") : added;
}

/** The files that made git give up: unreadable ones, and those whose filter fails. */
function refusedFiles({ ok, stderr }: GitResult, known: ReadonlySet<string>): string[] {
  if (ok) return [];
  const refused = [
    ...stderr.matchAll(/^error: unable to index file '(.+)'$/gm),
    ...stderr.matchAll(/^fatal: (.+): clean filter '.*' failed$/gm),
  ];
  return refused.flatMap(([, path]) => (path && !known.has(path) ? [path] : []));
}

/** Whether all that git minds is a repository inside this one that has no commit yet. */
function isOnlyUnborn(stderr: string): boolean {
  const errors = stderr.split("\n").filter((line) => /^(error|fatal):/.test(line));
  return (
    errors.length > 0 &&
    errors.every((line) => /does not have a commit checked out|adding files failed/.test(line))
  );
}

async function keep(repository: RepositoryFolders, index: string, kept: Kept): Promise<void> {
  if (kept.folders.length > MAX_WATCHED_FOLDERS) return;
  try {
    // Never through what stands in its place: a repository can come with a link there that leads to any file.
    const notes = JSON.stringify({ stamp: stampOf(repository, kept), ...kept });
    writePrivateFile(keptNotes(repository), notes, `${index}.lock`);
    await rename(index, keptIndex(repository));
  } catch (error) {
    log("checkpoint", "o índice não foi guardado:", error);
  }
}

function readNotes(file: string): { stamp: string; kept: Kept } | undefined {
  const texts = (value: unknown) => (asArray(value) ?? []).flatMap((text) => asString(text) ?? []);
  try {
    const text = readBoundedFile(file, ({ size }) => size <= MAX_NOTES_BYTES)?.toString("utf8");
    const notes = asRecord(JSON.parse(text ?? ""));
    const stamp = asString(notes?.stamp);
    const [leftOut, folders, rules] = [notes?.leftOut, notes?.folders, notes?.rules].map(texts);
    if (!stamp || !leftOut || !folders || !rules) return undefined;
    const { tree, commit } = asRecord(notes?.last) ?? {};
    const isName = (value: unknown): value is string => /^[0-9a-f]{40,64}$/.test(str(value));
    const last = isName(tree) && isName(commit) ? { last: { tree, commit } } : {};
    return { stamp, kept: { leftOut, folders, rules, ...last } };
  } catch {
    return undefined;
  }
}

/**
 * Changes with the person's own index and with every rule that could make git ignore or take a file otherwise. Rules
 * that git sees itself are among the changes that it lists; others hide behind themselves.
 */
function stampOf({ root, gitDir, commonGitDir }: RepositoryFolders, { folders, rules }: Kept): string {
  const own = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
  const files = [
    join(gitDir, "index"),
    join(gitDir, "config.worktree"),
    join(gitDir, "info/sparse-checkout"),
    ...["config", "info/exclude", "info/attributes"].map((name) => join(commonGitDir, name)),
    ...["config", "ignore", "attributes"].map((name) => join(own, "git", name)),
    join(homedir(), ".gitconfig"),
    ...rules,
    ...folders.map((folder) => join(root, folder, ".gitignore")),
  ];
  const digest = createHash("sha256");
  for (const file of files) {
    const stats = statsOf(file, statSync);
    digest.update(stats ? `${stats.ino} ${stats.mtimeNs} ${stats.size}\n` : "-\n");
  }
  return digest.digest("hex");
}

/** The folders that a path leads through, the repository's own included as ".". */
function foldersAbove(path: string): string[] {
  const folders = ["."];
  for (let folder = dirname(path); folder !== "."; folder = dirname(folder)) folders.push(folder);
  return folders;
}

/** Copies of the index that a host left when it was killed. */
async function removeAbandoned(gitDir: string): Promise<void> {
  for (const name of await readdir(gitDir).catch(() => [])) {
    if (!/^vorq-checkpoint-.*\.index(\.lock)?$/.test(name)) continue;
    const stats = await stat(join(gitDir, name)).catch(() => undefined);
    const isOld = stats !== undefined && Date.now() - stats.ctimeMs > ABANDONED_INDEX_MS;
    if (isOld) await rm(join(gitDir, name), { force: true }).catch(() => {});
  }
}

/** A git that was stopped while it took a large file leaves what it had of it; whoever still writes one goes on. */
async function removeAbandonedPacks(objects: string, since: number): Promise<void> {
  const folder = join(objects, "pack");
  const names = await readdir(folder).catch(() => []);
  const packs = names.filter((name) => name.startsWith("tmp_pack_")).map((name) => join(folder, name));
  const stateOf = (pack: string) => stat(pack).catch(() => undefined);
  const before = await Promise.all(packs.map(stateOf));
  await delay(ABANDONED_AFTER_MS, undefined, { ref: false });
  for (const [index, pack] of packs.entries()) {
    const [earlier, now] = [before[index], await stateOf(pack)];
    const isOurs = earlier !== undefined && earlier.birthtimeMs >= since && earlier.mtimeMs === now?.mtimeMs;
    if (isOurs) await rm(pack, { force: true }).catch(() => {});
  }
}

export function failed(step: string, { stderr, spawnError }: GitResult): null {
  const why = stderr.trim() || spawnError.trim() || "(sem detalhe)";
  log("checkpoint", `não foi possível gravar o checkpoint (${step}):`, why);
  return null;
}
