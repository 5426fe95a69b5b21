import { createHash, randomUUID } from "node:crypto";
import { accessSync, type BigIntStats, existsSync, lstatSync, statSync } from "node:fs";
import { constants, copyFile, rename, rm, stat, utimes } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, asString, str } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { readBoundedFile } from "../../files/bounded-read.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { writePrivateFile } from "../../files/private-file.ts";
import { inTurns } from "../../waiting/in-turns.ts";
import type { GitResult } from "../command/git-result.ts";
import { runGit } from "../command/run-git.ts";
import { ownFiltersOff, type RepositoryFolders } from "../repository.ts";
import { TaskQueue } from "../selective-commit/task-queue.ts";
import { addAll, persistent, refusedFiles } from "./add-files.ts";
import { keepNumbers } from "./file-numbers.ts";
import { eachBatch, names } from "./git-paths.ts";
import { formerLargeFiles } from "./large-files.ts";
import { objectFile, writeCommit } from "./loose-objects.ts";
import {
  type Copied,
  copiedTooOften,
  isFolderName,
  isLeftOut,
  MAX_NEW_BYTES,
  passingOver,
  SMALL_BYTES,
  smallestIn,
  stillCounted,
  tooHeavy,
} from "./new-files.ts";
import {
  convertedFiles,
  convertibleFiles,
  type IndexedGit,
  MAX_COPIED_BYTES,
  storeOwnBytes,
  takeOut,
} from "./own-bytes.ts";
import { excludedNow, KEEPS_LINKS, type StoringRules, texts, withNotes } from "./snapshot-notes.ts";
import { STAGED, stagedFiles } from "./staged-work.ts";
import { removeAbandoned, removeUnfinished } from "./unfinished-files.ts";

export const CAPTURE_TIMEOUT_MS = 30_000;
const SHORTEST_TIMEOUT_MS = 2000;
/** With more folders than this, checking them all would take longer than a new index. */
const MAX_WATCHED_FOLDERS = 5000;
const MAX_NOTES_BYTES = 8 * 1024 * 1024;
/** These files decide which other files git takes, and how. */
const RULE_FILES = [".gitignore", ".gitattributes"];
const RULES_OF_GIT = ":(top,glob)**/.gitattributes";

/** The stored working tree. */
export interface WorkingTree extends CommittedTree, Partial<StoringRules> {
  /** Files that are not in it: git can't store them, or they are too large. A "/" ends the name of a whole folder. */
  leftOut: string[];
  /**
   * The paths that may have changed since an earlier snapshot, and those of them that it lacks, if that is known without
   * asking git again.
   */
  changed?: { since: string; paths: string[]; created: string[] };
}

interface CommittedTree {
  tree: string;
  commit: string;
}

/**
 * How many snapshots in a row have run out of time, by the repository's git folder. Requests wait for the snapshot, so
 * the next one gets less time.
 */
const slowInARow = new Map<string, number>();
/** Every so many slow snapshots, the next one gets all the time again: the machine may only have been busy. */
const SLOW_UNTIL_RETRY = 20;

/** How often git has run out of time while it copied files: the next snapshots get fewer new ones. */
const slowCopies = new Map<string, number>();

const newFilesLimit = ({ gitDir }: RepositoryFolders) => MAX_NEW_BYTES / 4 ** (slowCopies.get(gitDir) ?? 0);

/**
 * The git folders of repositories on drives that take long to tell about a file, such as a network's. Git's list of changes
 * asks for one file after the other, its comparison for many at once; but that is one more program to start.
 */
const slowDrives = new Set<string>();
const SLOW_LIST_MS = 1500;
const CHANGED = ["diff", "--name-only", "--no-renames", "--no-ext-diff", "--ignore-submodules=dirty", "-z"];

/** The second is said of a pack. */
const NO_ROOM = /No space left on device|Out of diskspace|Disk quota exceeded/;

/** What a snapshot is taken for. */
export type Purpose = "before work" | "after work" | "undo";

const snapshots = new TaskQueue();
/**
 * Snapshots that haven't begun yet, by the repository's git folder. Requests that are sent meanwhile share them, since
 * none of their agents works before.
 */
const awaited = new Map<string, Promise<WorkingTree | null>>();

/**
 * Stores all files that git does not ignore as a commit, without a ref yet. The person's index is not changed. Our
 * own index is kept, so that the next call only reads what has changed; it waits until this one has ended.
 */
export function commitWorkingTree(
  repository: RepositoryFolders,
  message: string,
  purpose: Purpose,
): Promise<WorkingTree | null> {
  const { gitDir } = repository;
  const shared = purpose === "before work" ? awaited.get(gitDir) : undefined;
  // The next one may succeed, since it leaves out more.
  if (shared) return shared.then((tree) => tree ?? commitWorkingTree(repository, message, purpose));
  // This may be the end of a session's work, and its next request must not begin before that is stored.
  awaited.delete(gitDir);
  let hasBegun = false;
  const taken = snapshots.run(gitDir, () => {
    hasBegun = true;
    if (purpose === "before work") awaited.delete(gitDir);
    return commitFiles(repository, message, purpose);
  });
  if (purpose === "before work" && !hasBegun) awaited.set(gitDir, taken);
  return taken;
}

async function commitFiles(
  repository: RepositoryFolders,
  message: string,
  purpose: Purpose,
): Promise<WorkingTree | null> {
  const { root, gitDir, commonGitDir } = repository;
  const index = join(gitDir, `vorq-checkpoint-${randomUUID()}.index`);
  const removeLock = () => rm(`${index}.lock`, { force: true }).catch(() => {});
  const slowBefore = slowInARow.get(gitDir) ?? 0;
  let slowCommands = 0;
  let isFull = false;
  // A folder from elsewhere may name any program as a filter. Where that can't be prevented, nothing is stored.
  const filtersOff = await ownFiltersOff(repository).catch(() => null);
  if (!filtersOff) return null;
  // A project that was copied from a Mac or from Windows still has that system's setting. Where the drive tells "a" from
  // "A", git would then take both for one file.
  const namesAsStored = `core.ignoreCase=${existsSync(join(commonGitDir, "HeAd"))}`;
  const git = persistent(async (args, { environment, ...options } = {}) => {
    // Warnings about line endings are meant for the person's own commits. A part of a split index would stay behind in
    // the git folder, where the commands with a folder of their own don't find it. On slow drives, people have git take
    // every file for unchanged until they name it.
    const settings = [
      "core.safecrlf=false",
      "core.splitIndex=false",
      "core.ignoreStat=false",
      namesAsStored,
      KEEPS_LINKS,
      ...filtersOff,
    ];
    const quiet = [...settings.flatMap((setting) => ["-c", setting]), ...args];
    const own = { GIT_LFS_SKIP_SMUDGE: "1", GIT_INDEX_FILE: index, ...environment };
    const began = Date.now();
    // The person waits for an undo, so it gets all the time.
    const share = 2 ** ((purpose === "undo" ? 0 : slowBefore % SLOW_UNTIL_RETRY) + slowCommands);
    const timeoutMs = Math.max(SHORTEST_TIMEOUT_MS, CAPTURE_TIMEOUT_MS / share);
    const result = await runGit(quiet, root, { ...options, timeoutMs, environment: own });
    if (result.timedOut) {
      slowCommands += 1;
      if (args[0] === "add") slowCopies.set(gitDir, (slowCopies.get(gitDir) ?? 0) + 1);
    }
    if (result.timedOut || result.died) {
      void removeUnfinished(join(commonGitDir, "objects"), began);
      // The next command would fail.
      await removeLock();
    }
    isFull ||= NO_ROOM.test(result.stderr);
    return result;
  });
  await keepNumbers(repository, keptIndex(repository));
  try {
    // Git may have cleaned up objects that only the kept index refers to: then begin again with a new one.
    for (const prepare of [
      () => takeKept(repository, index, git, purpose),
      () => beginAnew(repository, index, git, filtersOff),
    ]) {
      const kept = await prepare();
      const committed = kept && (kept.last ?? (await commit(repository, git, message, kept)));
      if (!kept || !committed) continue;
      const { changed, ...keptOn } = kept;
      await keep(repository, index, { ...keptOn, last: committed });
      const { leftOut, ownBytes, storedWith } = kept;
      return { ...committed, leftOut, storedWith, ownBytes: ownBytes ?? [], ...(changed && { changed }) };
    }
    if (!isFull || newFilesLimit(repository) <= SMALL_BYTES) return null;
    // Without the largest new files, there may be room for the rest.
    const cuts = slowCopies.get(gitDir) ?? 0;
    slowCopies.set(gitDir, cuts + 1);
    return await commitFiles(repository, message, purpose).finally(() => slowCopies.set(gitDir, cuts));
  } finally {
    slowInARow.set(gitDir, slowCommands > 0 ? slowBefore + 1 : 0);
    await rm(index, { force: true }).catch(() => {});
    await removeLock();
  }
}

async function commit(
  repository: RepositoryFolders,
  git: IndexedGit,
  message: string,
  { ownersOnly, ownBytes, leftOut, storedWith, staged }: Kept,
): Promise<CommittedTree | null> {
  const written = await git(["write-tree"]);
  const tree = written.stdout.trim();
  if (!written.ok || tree === "") return failed("write-tree", written);
  const excluded = excludedNow(repository);
  const notes = { storedWith, ownBytes: ownBytes ?? [], leftOut, excluded, ownersOnly, staged };
  const text = withNotes(message, notes);
  try {
    return { tree, commit: await writeCommit(repository, tree, text) };
  } catch (error) {
    return failed("commit-tree", { stderr: errorMessage(error) });
  }
}

/** Notes on the kept index, which tell whether it is still valid. */
interface Kept {
  /** The commit made from the index, if nothing has changed since. */
  last?: CommittedTree;
  leftOut: string[];
  /** Untracked files that only their owner may read. */
  ownersOnly: string[];
  /** What the person or an agent has staged. Missing when that isn't known. */
  staged?: string[] | undefined;
  /** Files that the index holds as they are, not as git would commit them. Null when git converts no files here. */
  ownBytes: string[] | null;
  /** Git's settings for line ends, and those against the repository's own filters. */
  storedWith: string[];
  /** The folders above untracked files: a new rule in one of them may apply to these. */
  folders: string[];
  /** The person's files with rules for all repositories. */
  rules: string[];
  /** Counts files that git doesn't know, and that are not small. */
  copied: Copied;
}

const keptIndex = ({ gitDir }: RepositoryFolders) => join(gitDir, "vorq-checkpoint.kept");
const keptNotes = ({ gitDir }: RepositoryFolders) => join(gitDir, "vorq-checkpoint.json");

/** Whether the kept index is no longer valid, so that the next snapshot has to make a new one. */
export async function isKeptOutdated(repository: RepositoryFolders): Promise<boolean> {
  const [index, notes] = [keptIndex(repository), readNotes(keptNotes(repository))];
  // Without an index none can be kept here, or another snapshot is using it.
  return (
    notes !== undefined && existsSync(index) && notes.stamp !== (await stampOf(repository, index, notes.kept))
  );
}

/** Brings the kept index up to date; null when there is no valid one. */
async function takeKept(
  repository: RepositoryFolders,
  index: string,
  git: IndexedGit,
  purpose: Purpose,
): Promise<(Kept & Pick<WorkingTree, "changed">) | null> {
  const { root } = repository;
  const notes = readNotes(keptNotes(repository));
  if (!notes) return null;
  try {
    // Moved away, so that no other snapshot can use it at the same time; that one begins with a new index.
    await rename(keptIndex(repository), index);
  } catch {
    return null;
  }
  if (notes.stamp !== (await stampOf(repository, index, notes.kept))) return null;
  const { last, ...kept } = notes.kept;
  const counted = stillCounted(kept.copied);
  // What was left out gets another chance.
  if (counted !== kept.copied && copiedTooOften(kept.copied).length > 0) return null;
  const listed = await listChanges(repository, git, kept);
  if (!listed) return null;
  const changed = new Set<string>();
  const created = new Map<string, number>();
  const sizes = new Map<string, number>();
  const leftOut = new Set(kept.leftOut);
  const ownersOnly = new Set(kept.ownersOnly);
  const folders = new Set(kept.folders);
  const takeTurns = inTurns();
  for (const line of listed) {
    await takeTurns();
    const path = line.slice(2);
    const stats = statsOf(join(root, path));
    const size = sizeOf(stats);
    if (leftOut.has(path) && (size >= SMALL_BYTES || !isReadable(join(root, path)))) continue;
    // A changed rule, a repository inside this one, or a name that is not valid text needs a new index.
    const isPlain = !RULE_FILES.includes(basename(path)) && !/\/$|\uFFFD/.test(path);
    if (!isPlain || size > MAX_COPIED_BYTES) return null;
    changed.add(path);
    // A file that was too large may have become small enough.
    leftOut.delete(path);
    ownersOnly.delete(path);
    if (isForOwnerOnly(stats)) ownersOnly.add(path);
    if (line.startsWith("?")) created.set(path, size);
    // An undo needs all that a request has changed, so only what is written between requests can be left out.
    if (size >= SMALL_BYTES && purpose === "before work") sizes.set(path, size);
  }
  const heavy = new Set(tooHeavy(created, newFilesLimit(repository)));
  const bytes = new Map(counted.bytes);
  const known = await knownToGit(repository, git, [...sizes.keys()]);
  for (const [path, size] of sizes) {
    if (!known.has(path) && !isLeftOut(path, heavy)) bytes.set(path, (bytes.get(path) ?? 0) + size);
  }
  const copied = { ...counted, bytes };
  const restless = copiedTooOften(copied).filter((path) => sizes.has(path) && !known.has(path));
  for (const path of restless) heavy.add(path);
  if (restless.length > 0 && !(await takeOut(repository, git, restless))) return null;
  for (const path of restless) changed.delete(path);
  for (const path of created.keys()) {
    if (isLeftOut(path, heavy)) changed.delete(path);
    else for (const folder of foldersAbove(path)) folders.add(folder);
  }
  if (changed.size > 0) {
    const update = ["update-index", "--add", "--remove", "--replace", "-z", "--stdin"];
    const updated = await git(update, { input: [...changed] });
    if (!updated.ok) return null;
  }
  const ownBytes = kept.ownBytes && [
    ...kept.ownBytes.filter((path) => !changed.has(path)),
    ...(await storeOwnBytes(repository, git, [...changed])),
  ];
  // A packed commit is made again.
  const stands = last && existsSync(objectFile(repository.commonGitDir, last.commit));
  const isSame = changed.size === 0 && heavy.size === 0 && stands;
  return {
    ...kept,
    leftOut: [...leftOut, ...heavy],
    ownersOnly: [...ownersOnly],
    folders: [...folders],
    ownBytes,
    copied,
    // What was taken out differs too.
    ...(last &&
      restless.length === 0 && {
        changed: { since: last.commit, paths: [...changed], created: [...created.keys()] },
      }),
    ...(isSame && { last }),
  };
}

/**
 * The files that differ from the index, each behind a letter and a space. The letter "?" stands for files that are not in
 * it. Null when git can't tell.
 */
async function listChanges(
  { gitDir }: RepositoryFolders,
  git: IndexedGit,
  { leftOut, ownBytes }: Kept,
): Promise<string[] | null> {
  // What has only got other line ends is the same to git where it converts them: there, all that was written counts.
  const all = ownBytes ? ["-c", "diff.autoRefreshIndex=false"] : [];
  const list = (...what: string[]) =>
    git(["ls-files", ...what, "--exclude-standard", "-t", "-z", ...passingOver(leftOut)]);
  const isSlow = slowDrives.has(gitDir);
  const began = Date.now();
  const [listed, compared] = await Promise.all([
    isSlow ? list("--others") : list("--others", "--modified", "--deleted"),
    isSlow ? git([...all, ...CHANGED]) : undefined,
  ]);
  if (Date.now() - began > SLOW_LIST_MS) slowDrives.add(gitDir);
  if (!listed.ok || compared?.ok === false) return null;
  return [...names(listed.stdout), ...names(compared?.stdout ?? "").map((path) => `C ${path}`)];
}

/** Those of the files that are in the person's own index, or for which git can't tell. */
const knownToGit = ({ gitDir }: RepositoryFolders, git: IndexedGit, paths: readonly string[]) =>
  eachBatch(paths, async (batch) => {
    const environment = { GIT_INDEX_FILE: join(gitDir, "index") };
    const listed = await git(["--literal-pathspecs", "ls-files", "-z", "--", ...batch], { environment });
    return listed.ok ? names(listed.stdout) : batch;
  });

async function beginAnew(
  repository: RepositoryFolders,
  index: string,
  git: IndexedGit,
  filtersOff: readonly string[],
): Promise<(Kept & Pick<WorkingTree, "changed">) | null> {
  const { gitDir, commonGitDir } = repository;
  await rm(index, { force: true }).catch(() => {});
  await removeAbandoned(repository);
  const hadIndex = await copyIndex(join(gitDir, "index"), index);
  const asked = "^(core\\.(excludesfile|attributesfile|autocrlf|eol)|filter\\..*\\.smudge)$";
  const [configured, compared] = await Promise.all([
    git(["config", "--type=path", "-z", "--get-regexp", asked]),
    hadIndex ? git(STAGED) : undefined,
  ]);
  const formerlyLarge = await formerLargeFiles(repository, git);
  // They then count as new ones, with their content.
  if (formerlyLarge.length > 0 && !(await takeOut(repository, git, formerlyLarge))) return null;
  if (!(await takeOutFiltered(repository, git, filtersOff))) return null;
  const { large, ownersOnly, folders, hasRules } = await prepareIndex(repository, git);
  const noted = compared?.ok ? stagedFiles(compared.stdout).map((file) => file.noted) : undefined;
  // There is no index until something is staged.
  const staged = existsSync(join(gitDir, "index")) ? noted : [];
  const settings = new Map(configured.stdout.split("\0").map((line) => line.split("\n") as [string, string]));
  const leftOut = new Set(large);
  let added = await addAll(git, leftOut);
  for (let refused = refusedFiles(added, leftOut); refused.length > 0; ) {
    // Without the files that git refuses, so that all others can still be undone.
    for (const path of refused) leftOut.add(path);
    await takeOut(repository, git, refused);
    added = await addAll(git, leftOut);
    refused = refusedFiles(added, leftOut);
  }
  if (!added.ok) return failed("add", added);
  const attributes = settings.get("core.attributesfile") ?? join(ownSettings(), "attributes");
  const [conversion = "false", ending = "native"] = ["core.autocrlf", "core.eol"].map((name) =>
    settings.get(name),
  );
  const storedWith = [`core.autocrlf=${conversion}`, `core.eol=${ending}`, ...filtersOff];
  const before = readNotes(keptNotes(repository))?.kept;
  const sinceThen = ["diff-index", "--cached", "--quiet", before?.last?.commit ?? "", "--", RULES_OF_GIT];
  const hasSameRules = before?.storedWith.join() === storedWith.join() && (await git(sinceThen)).ok;
  // Git's own index still holds converted texts after somebody has switched that off, or changed the rules.
  const former =
    hasSameRules || !hadIndex
      ? (before?.ownBytes ?? [])
      : await convertedFiles(repository.root, git, conversion);
  const converts =
    hasRules ||
    former.length > 0 ||
    conversion !== "false" ||
    [attributes, join(commonGitDir, "info/attributes")].some((file) => existsSync(file));
  const refused = [...leftOut].filter((path) => !large.has(path));
  const convertible = converts ? [...former, ...(await convertibleFiles(git, settings))] : [];
  const ownBytes = converts ? await storeOwnBytes(repository, git, convertible, refused, settings) : null;
  return {
    leftOut: [...leftOut].filter((path) => !ownBytes?.includes(path)),
    ...{ ownersOnly, folders: [...folders], ownBytes, staged },
    storedWith,
    rules: [settings.get("core.excludesfile") ?? [], attributes].flat(),
    copied: copiedSoFar(repository),
  };
}

/**
 * Copies the person's index, so that git need not read every file again. The copy gets the original's time: git only
 * checks a file of unchanged size when it is newer than the index. False when there is none.
 */
async function copyIndex(live: string, copy: string): Promise<boolean> {
  try {
    const status = await stat(live);
    // An unpacked project may have a pipe in this place, for whose content a copy would wait without end.
    if (!status.isFile()) return false;
    await copyFile(live, copy, constants.COPYFILE_FICLONE);
    await utimes(copy, status.atime, status.mtime);
    return true;
  } catch {
    // If there is no index, or it changes at this moment, git builds a new one.
    await rm(copy, { force: true }).catch(() => {});
    return false;
  }
}

/**
 * Takes the files out of the index whose filters don't run here: it holds what those made of them, such as encrypted
 * text, which nothing would turn back. They then count as new ones.
 */
async function takeOutFiltered(
  repository: RepositoryFolders,
  git: IndexedGit,
  filtersOff: readonly string[],
): Promise<boolean> {
  if (filtersOff.length === 0) return true;
  const names = new Set(filtersOff.map((setting) => /^filter\.(.+)\.\w+=/s.exec(setting)?.[1]));
  const filtered = await git(["ls-files", "-z", "--", ":/", ":(top,exclude,attr:!filter)"]);
  const told = await git(["check-attr", "-z", "--stdin", "filter"], { input: filtered.stdout });
  // A path, the attribute's name and its value.
  const pieces = told.stdout.split("\0");
  const paths = pieces.filter((_, place) => place % 3 === 0 && names.has(pieces[place + 2]));
  return filtered.ok && told.ok && (paths.length === 0 || takeOut(repository, git, paths));
}

/**
 * Makes git also check files that it was told to treat as unchanged, unless they are missing from a sparse checkout.
 * Answers the untracked files and folders that are too large, the folders above all others, and whether any rules say how
 * to convert files.
 */
async function prepareIndex(
  repository: RepositoryFolders,
  git: IndexedGit,
  passedOver: readonly string[] = [],
): Promise<{ large: Set<string>; ownersOnly: string[]; folders: Set<string>; hasRules: boolean }> {
  const { root, gitDir } = repository;
  // Untracked files are listed first, so they are the last to be lost when the output is cut.
  const args = ["ls-files", "--others", "--cached", "-v", "--exclude-standard", "-z"];
  const listed = await git([...args, ...passingOver(passedOver)], { truncateStdout: true });
  const large = new Set(passedOver);
  const leftOutBefore = new Set(readNotes(keptNotes(repository))?.kept.leftOut);
  const often = copiedTooOften(copiedSoFar(repository));
  const restless = new Set(often.filter((path) => leftOutBefore.has(path)));
  const sizes = new Map<string, number>();
  const ownersOnly: string[] = [];
  const marked: string[] = [];
  let hasRules = false;
  const isSparse = existsSync(join(gitDir, "info/sparse-checkout"));
  const takeTurns = inTurns();
  for (const line of listed.stdout.split("\0")) {
    await takeTurns();
    const path = line.slice(2);
    hasRules ||= path.endsWith(".gitattributes");
    if (line.startsWith("? ")) {
      const stats = statsOf(join(root, path));
      const size = sizeOf(stats);
      if (size > MAX_COPIED_BYTES || (size >= SMALL_BYTES && restless.has(path))) large.add(path);
      else sizes.set(path, size);
      if (isForOwnerOnly(stats)) ownersOnly.push(path);
    } else if (/^[a-zS] /.test(line) && (!isSparse || existsSync(join(root, path)))) marked.push(path);
  }
  const heavy = heavyPlaces(repository, sizes);
  const heavyFolders = heavy.filter(isFolderName);
  // A list that was cut does not name all new files.
  if (listed.stdoutTruncated && heavyFolders.length > 0)
    return prepareIndex(repository, git, [...passedOver, ...heavyFolders]);
  for (const place of heavy) large.add(place);
  for (const mark of marked.length > 0 ? ["--no-skip-worktree", "--no-assume-unchanged"] : []) {
    await git(["update-index", mark, "-z", "--stdin"], { input: marked });
  }
  const small = new Set(smallestIn(large, sizes));
  if (small.size > 0) {
    await git(["update-index", "--add", "--remove", "-z", "--stdin"], { input: [...small] });
  }
  const taken = (path: string) => small.has(path) || !isLeftOut(path, large);
  const folders = new Set([...sizes.keys()].filter(taken).flatMap(foldersAbove));
  return { large, ownersOnly: ownersOnly.filter(taken), folders, hasRules };
}

/** What was left out before stays so while there is too much, so that snapshots differ only where files do. */
function heavyPlaces(repository: RepositoryFolders, sizes: ReadonlyMap<string, number>): string[] {
  const limit = newFilesLimit(repository);
  const heavy = tooHeavy(sizes, limit);
  if (heavy.length === 0) return heavy;
  const before = new Set(readNotes(keptNotes(repository))?.kept.leftOut.filter(isFolderName));
  const others = new Map([...sizes].filter(([path]) => !isLeftOut(path, before)));
  return [...before, ...tooHeavy(others, limit)];
}

const copiedSoFar = (repository: RepositoryFolders) =>
  stillCounted(readNotes(keptNotes(repository))?.kept.copied);

/** 0 when it is not a file or no longer exists. */
const sizeOf = (stats: BigIntStats | undefined) => (stats?.isFile() ? Number(stats.size) : 0);

const isForOwnerOnly = (stats: BigIntStats | undefined) =>
  process.platform !== "win32" && stats?.isFile() === true && (Number(stats.mode) & 0o077) === 0;

function isReadable(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

function statsOf(path: string, look = lstatSync): BigIntStats | undefined {
  try {
    return look(path, { bigint: true });
  } catch {
    return undefined;
  }
}

async function keep(repository: RepositoryFolders, index: string, kept: Kept): Promise<void> {
  if (kept.folders.length > MAX_WATCHED_FOLDERS) return;
  // The files of a repository without commits become the project's own once its git folder is gone.
  const isRepository = (place: string) => existsSync(join(repository.root, place, ".git"));
  if (kept.leftOut.filter(isFolderName).some(isRepository)) return;
  try {
    // Replaced, not written to: a repository may come with a link in this place that leads to any file.
    const notes = JSON.stringify({
      stamp: await stampOf(repository, index, kept),
      ...kept,
      copied: { since: kept.copied.since, bytes: Object.fromEntries(kept.copied.bytes) },
    });
    writePrivateFile(keptNotes(repository), notes, `${index}.lock`);
    await rename(index, keptIndex(repository));
  } catch (error) {
    log("checkpoint", "o índice não foi guardado:", error);
  }
}

function readNotes(file: string): { stamp: string; kept: Kept } | undefined {
  try {
    const text = readBoundedFile(file, ({ size }) => size <= MAX_NOTES_BYTES)?.toString("utf8");
    const notes = asRecord(JSON.parse(text ?? ""));
    const stamp = asString(notes?.stamp);
    const lists = [notes?.leftOut, notes?.ownersOnly, notes?.folders, notes?.rules, notes?.storedWith];
    const [leftOut, ownersOnly, folders, rules, storedWith] = lists.map(texts);
    // Notes without the settings for line ends are from an earlier version.
    if (!stamp || !leftOut || !ownersOnly || !folders || !rules || !storedWith?.length || !notes)
      return undefined;
    const ownBytes = notes.ownBytes === null ? null : texts(notes.ownBytes);
    const { tree, commit } = asRecord(notes?.last) ?? {};
    const isName = (value: unknown): value is string => /^[0-9a-f]{40,64}$/.test(str(value));
    const last = isName(tree) && isName(commit) ? { last: { tree, commit } } : {};
    const staged = notes.staged ? { staged: texts(notes.staged) } : {};
    const { since, bytes } = asRecord(notes.copied) ?? {};
    const counted = Object.entries(asRecord(bytes) ?? {});
    const copied = {
      since: Number(since) || 0,
      bytes: new Map(counted.map(([path, size]) => [path, Number(size) || 0])),
    };
    return {
      stamp,
      kept: { leftOut, ownersOnly, folders, rules, ownBytes, storedWith, copied, ...staged, ...last },
    };
  } catch {
    return undefined;
  }
}

/**
 * Identifies the state in which the kept index is valid: it changes with the person's own index and with all rules
 * that decide what git ignores, except rules in the working tree, which git lists as changes. The kept index is
 * included too, since two snapshots at the same time may leave the index of one and the notes of the other.
 */
async function stampOf(
  { root, gitDir, commonGitDir }: RepositoryFolders,
  index: string,
  { folders, rules }: Kept,
): Promise<string> {
  const files = [
    index,
    join(gitDir, "index"),
    // What counts as staged changes with the last commit, also when the index stays as it is.
    join(gitDir, "logs/HEAD"),
    join(gitDir, "config.worktree"),
    join(gitDir, "info/sparse-checkout"),
    ...["config", "info/exclude", "info/attributes"].map((name) => join(commonGitDir, name)),
    ...["config", "ignore", "attributes"].map((name) => join(ownSettings(), name)),
    join(homedir(), ".gitconfig"),
    ...rules,
    ...["", ...folders].map((folder) => join(root, folder, ".gitignore")),
  ];
  const digest = createHash("sha256");
  const takeTurns = inTurns();
  for (const file of files) {
    await takeTurns();
    const stats = statsOf(file, statSync);
    digest.update(stats ? `${stats.ino} ${stats.mtimeNs} ${stats.size}\n` : "-\n");
  }
  return digest.digest("hex");
}

/** The folder of the person's settings for all repositories. */
const ownSettings = () => join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "git");

export function failed(step: string, { stderr = "", spawnError = "", timedOut }: Partial<GitResult>): null {
  const why = stderr.trim() || spawnError.trim() || (timedOut ? "tempo esgotado" : "(sem detalhe)");
  log("checkpoint", `não foi possível gravar o checkpoint (${step}):`, why);
  return null;
}
