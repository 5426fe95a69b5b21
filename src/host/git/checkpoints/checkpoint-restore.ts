import { randomUUID } from "node:crypto";
import { chmodSync, constants, lstatSync, rmdirSync, type Stats } from "node:fs";
import { copyFile, link, readdir, rename, rm } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { isInsideProject } from "../../files/path-containment.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { plainGitFolder } from "./own-bytes.ts";
import {
  CAPTURE_TIMEOUT_MS,
  commitWorkingTree,
  isForOwnerOnly,
  notedFiles,
  type WorkingTree,
} from "./working-tree.ts";

/** When this many files have failed one by one, the cause is a common one: stop trying them singly. */
const MAX_SINGLE_FAILURES = 100;
// Characters of paths in one command, well below what any system takes.
const ARGUMENT_BUDGET = 6000;

/** Paths relative to the repository, with "/" between their parts. */
interface RestorePlan {
  restored: string[];
  deleted: string[];
  unchanged: string[];
  /** Changed files that are left as they are: git ignores or can't store them, or they are repositories. */
  leftOut: string[];
  /** Deleted paths whose content is that of a restored one: the same file under another name. */
  moved?: ReadonlyMap<string, string>;
}

interface RestoreOutcome {
  failed: string[];
  /** Planned deletions that git now ignores. */
  skipped: string[];
}

/**
 * Plans how to bring these paths back to the checkpoint. Where git can't tell, files are left alone: no unknown path
 * is deleted, and none that may be ignored.
 */
export async function planRestore(
  { commit, repoRoot, leftOut: unknownThen = [] }: CapturedCheckpoint,
  paths: readonly string[],
  /** The present working tree, if it has just been stored. */
  present?: WorkingTree | null,
): Promise<RestorePlan> {
  const plan: RestorePlan = { restored: [], deleted: [], unchanged: [], leftOut: [] };
  const oldNames = new Map<string, string>();
  const wanted = unique(paths.map((path) => repoPath(repoRoot, path)).filter((path) => path !== null));
  if (wanted.length === 0) return plan;
  const working = present === undefined ? await presentTree(repoRoot) : present;
  const changes = await neededChanges(repoRoot, commit, working, wanted);
  const ignored = await ignoredPaths(repoRoot, wanted);
  const unknown = new Set([...unknownThen, ...(working?.leftOut ?? [])]);
  for (const path of wanted) {
    const { change, content } = changes.get(path) ?? {};
    // A file name that is not valid text can't be passed to git.
    const isUnknown = change
      ? change === "repository" || unknown.has(path) || path.includes("\uFFFD")
      : ignored.has(path) || liesInOtherRepository(repoRoot, path);
    if (isUnknown) plan.leftOut.push(path);
    // Files in the checkpoint are restored even if the turn made git ignore them.
    const isOff = plan.leftOut.includes(path) || (ignored.has(path) && change !== "restored");
    const isNeeded = change === "restored" || (change === "deleted" && isOwnFile(repoRoot, path));
    const list = isNeeded && !isOff ? change : "unchanged";
    plan[list].push(path);
    if (list === "restored" && content) oldNames.set(content, path);
  }
  const moved = plan.deleted.flatMap((path): [string, string][] => {
    const oldName = oldNames.get(changes.get(path)?.content ?? "");
    return oldName === undefined ? [] : [[path, oldName]];
  });
  return { ...plan, ...(moved.length > 0 && { moved: new Map(moved) }) };
}

/** Changes the working tree only: the index, the branches and whatever the plan does not name stay. */
export async function applyRestore(
  { commit, repoRoot }: CapturedCheckpoint,
  plan: Pick<RestorePlan, "restored" | "deleted" | "moved">,
): Promise<RestoreOutcome> {
  const outcome: RestoreOutcome = { failed: [], skipped: [] };
  const repository = await repositoryFolders(repoRoot);
  // An empty index of our own: the person's may be locked by a commit at this moment, and is not needed here.
  const index = join(repository?.gitDir ?? repoRoot, `vorq-checkpoint-${randomUUID()}.index`);
  const noted = plan.restored.length > 0 ? await notedFiles(repoRoot, commit) : undefined;
  const ownBytes = new Set(noted?.ownBytes);
  const plain = repository && ownBytes.size > 0 ? await plainGitFolder(repository) : undefined;
  const ownersOnly = new Set([
    ...(noted?.ownersOnly ?? []),
    ...plan.restored.filter((path) => isForOwnerOnly(entryAt(join(repoRoot, path)))),
  ]);
  // Some people tell git to ignore modes. Files then keep the ones that they have now.
  const modes = await runGit(["config", "--type=bool", "core.fileMode"], repoRoot);
  const gitKeepsModes = modes.stdout.trim() !== "false";
  const restoreBatch = async (batch: readonly string[], isWhole = true): Promise<void> => {
    const args = ["--literal-pathspecs", "restore", "--source", commit, "--worktree", "--", ...batch];
    const present = await heldFiles(repoRoot, index, batch);
    // A large file that was never downloaded can be restored as its pointer.
    const environment = {
      GIT_INDEX_FILE: index,
      ...(!isWhole && { GIT_LFS_SKIP_SMUDGE: "1" }),
      ...(ownBytes.has(batch[0] ?? "") && plain?.environment),
    };
    const run = () => runGit(args, repoRoot, CAPTURE_TIMEOUT_MS, environment);
    let result = await run();
    // Git prints nothing when it is killed, and may have left half a file: try again.
    if (!result.ok && !result.timedOut && `${result.stderr}${result.spawnError}` === "") {
      await rm(`${index}.lock`, { force: true });
      result = await run();
    }
    if (result.ok) {
      for (const { file, mode } of gitKeepsModes ? [] : present) {
        const now = entryAt(file);
        if (now?.isFile() && (now.mode & 0o777) !== mode) chmodSync(file, mode);
      }
      for (const path of batch.filter((name) => ownersOnly.has(name))) keepPrivate(repoRoot, path);
    }
    // Git may have removed some files before another one failed: put them all back.
    else for (const { file, held } of present) await rename(held, file);
    for (const { held } of present) await rm(held, { force: true });
    if (result.ok) return;
    if (batch.length > 1 && !result.timedOut && outcome.failed.length < MAX_SINGLE_FAILURES) {
      // Find out which file fails by trying both halves.
      const half = Math.ceil(batch.length / 2);
      await restoreBatch(batch.slice(0, half));
      return restoreBatch(batch.slice(half));
    }
    if (isWhole && result.stderr.includes("smudge filter lfs")) return restoreBatch(batch, false);
    log("checkpoint", "restore falhou:", (result.stderr || result.spawnError).trim());
    outcome.failed.push(...batch);
  };
  const restore = async (paths: readonly string[]) => {
    const own = paths.filter((path) => ownBytes.has(path));
    const converted = paths.filter((path) => !ownBytes.has(path));
    for (const batch of [...batched(own), ...batched(converted)]) await restoreBatch(batch);
  };
  // Git would delete a folder with all its content to put the file in its place.
  const underFolders = plan.restored.filter((path) => isFolder(join(repoRoot, path)));
  await restore(plan.restored.filter((path) => !underFolders.includes(path)));

  // Checked again, since the restored files may include git's ignore rules.
  const ignored = await ignoredPaths(repoRoot, plan.deleted);
  for (const path of plan.deleted) {
    if (ignored.has(path)) {
      outcome.skipped.push(path);
      continue;
    }
    if (outcome.failed.includes(plan.moved?.get(path) ?? "")) {
      outcome.failed.push(path);
      continue;
    }
    // A restored folder may have taken the place of the file.
    if (!isOwnFile(repoRoot, path)) continue;
    try {
      await rm(join(repoRoot, path), { force: true });
    } catch (error) {
      log("checkpoint", "não foi possível remover", path, error);
      outcome.failed.push(path);
    }
  }

  for (const path of underFolders) await removeEmptyFolders(join(repoRoot, path));
  const blocked = underFolders.filter((path) => isFolder(join(repoRoot, path)));
  outcome.failed.push(...blocked);
  await restore(underFolders.filter((path) => !blocked.includes(path)));
  await rm(index, { force: true });
  if (plain) await rm(plain.folder, { recursive: true, force: true });
  return outcome;
}

/** Stores the present working tree. */
export async function presentTree(repoRoot: string): Promise<WorkingTree | null> {
  const repository = await repositoryFolders(repoRoot);
  return repository && commitWorkingTree(repository, "vorq checkpoint");
}

/** Two commits or trees. */
export type Pair = readonly [before: string | undefined, after: string | undefined];

/**
 * The paths that differ within each pair; a moved file counts at both places. Undefined for a pair of which git does
 * not know both. Throws when git can't compare them.
 */
export async function changedBetween(
  repoRoot: string,
  pairs: readonly Pair[],
): Promise<(string[] | undefined)[]> {
  const asked = [...new Set(pairs.flat().filter((name) => name !== undefined))];
  const input = asked.map((name) => `${name}^{tree}\n`).join("");
  const found = await runGit(["cat-file", "--batch-check=%(objectname)"], repoRoot, undefined, {}, { input });
  const answers = found.stdout.split("\n");
  const trees = new Map(asked.map((name, index) => [name, /^[0-9a-f]+$/.exec(answers[index] ?? "")?.[0]]));
  const lines = pairs.map((pair) => pair.map((name = "") => trees.get(name)));
  const known = lines.filter(([before, after]) => before && after && before !== after);
  const options = ["--stdin", "-r", "--name-only", "--no-renames", "-z"];
  const compared = await runGit(
    ["diff-tree", ...options],
    repoRoot,
    CAPTURE_TIMEOUT_MS,
    {},
    {
      input: [...new Set(known.map((line) => `${line.join(" ")}\n`))].join(""),
    },
  );
  if (!found.ok || !compared.ok) {
    log(
      "checkpoint",
      "não foi possível comparar os snapshots do turno:",
      compared.stderr || compared.spawnError,
    );
    throw new Error(comparisonFailed());
  }
  const changes = new Map<string, string[]>();
  const [, ...pieces] = compared.stdout.split(/(?:^|(?<=\0))([0-9a-f]{40,64} [0-9a-f]{40,64})\n/);
  for (let place = 0; place < pieces.length; place += 2) {
    changes.set(pieces[place] ?? "", names(pieces[place + 1] ?? ""));
  }
  return lines.map((line) => (line.includes(undefined) ? undefined : (changes.get(line.join(" ")) ?? [])));
}

const comparisonFailed = () =>
  t(
    "As alterações desde este pedido são grandes demais para comparar.",
    "The changes since this request are too large to compare.",
  );

interface HeldFile {
  file: string;
  /** Its second name in the git folder. */
  held: string;
  mode: number;
}

/** Gives existing files a second name in the git folder, so that anything that git does to them can be undone. */
async function heldFiles(root: string, index: string, paths: readonly string[]): Promise<HeldFile[]> {
  const found: HeldFile[] = [];
  for (const [place, path] of paths.entries()) {
    const file = join(root, path);
    const entry = entryAt(file);
    if (!entry?.isFile()) continue;
    const held = index.replace(/\.index$/, `-${place}.index`);
    try {
      await link(file, held).catch(() => copyFile(file, held, constants.COPYFILE_FICLONE));
    } catch (error) {
      // A file that can't be read can't be linked or copied either; git will report it.
      log("checkpoint", "could not hold", path, errorMessage(error));
      continue;
    }
    found.push({ file, held, mode: entry.mode & 0o777 });
  }
  return found;
}

/** Removes the rights of others from a private file, since git writes every file anew with the usual rights. */
function keepPrivate(root: string, path: string): void {
  const file = join(root, path);
  const now = entryAt(file);
  if (now?.isFile()) chmodSync(file, now.mode & 0o700);
}

function repoPath(root: string, candidate: string): string | null {
  if (candidate.trim() === "") return null;
  const absolute = resolve(root, candidate);
  const path = relative(root, absolute);
  if (path === "" || path.startsWith("..") || isAbsolute(path)) return null;
  // Only the file's folder has to be inside: restoring replaces a link at the path itself and never writes through
  // it.
  return isInsideProject(dirname(absolute), root) ? path.split(sep).join("/") : null;
}

const REPOSITORY_MODE = "160000";

interface Needed {
  change: "restored" | "deleted" | "repository";
  /** Git's id of the old or new content. */
  content?: string;
}

/**
 * What has to change at each path to match the commit; unchanged paths are missing in the answer. The commit is
 * compared with a stored tree of the present and not with the working files: the index does not know files that were
 * never added, so git would report them as deleted.
 */
async function neededChanges(
  root: string,
  commit: string,
  present: WorkingTree | null,
  paths: readonly string[],
): Promise<Map<string, Needed>> {
  const compare = ["diff", "--raw", "--no-abbrev", "--no-renames", "-z", commit, present?.tree ?? ""];
  const diff = present ? await runGit(compare, root) : null;
  if (!diff?.ok) {
    const held = await heldPaths(root, commit, paths);
    return new Map(paths.map((path) => [path, { change: held.has(path) ? "restored" : "deleted" }]));
  }
  const changes = new Map<string, Needed>();
  // The commit only stores the name of a repository inside this one, so files in it can neither be restored nor known
  // to be new.
  const repositories = new Set<string>();
  const pieces = names(diff.stdout).values();
  for (const piece of pieces) {
    const path = pieces.next().value;
    const [before, after, contentBefore = "", contentNow = ""] = piece.slice(1).split(" ");
    if (path === undefined) break;
    if (before === REPOSITORY_MODE) repositories.add(path);
    if (before === REPOSITORY_MODE || after === REPOSITORY_MODE) changes.set(path, { change: "repository" });
    else if (piece.endsWith(" A")) changes.set(path, { change: "deleted", content: contentNow });
    else changes.set(path, { change: "restored", content: contentBefore });
  }
  if (repositories.size === 0) return changes;
  return new Map(
    [...changes].filter(([path]) => !parentsOf(path).some((parent) => repositories.has(parent))),
  );
}

/** The paths that are in the commit, and those for which git can't tell. */
function heldPaths(root: string, commit: string, paths: readonly string[]): Promise<Set<string>> {
  return eachBatch(paths, async (batch) => {
    const args = ["--literal-pathspecs", "ls-tree", "-r", "--name-only", "-z", commit, "--", ...batch];
    const result = await runGit(args, root);
    return result.ok ? names(result.stdout) : batch;
  });
}

/** The paths that git ignores, and those for which it can't tell. */
export function ignoredPaths(root: string, paths: readonly string[]): Promise<Set<string>> {
  const ask = async (batch: readonly string[]): Promise<readonly string[]> => {
    // This command has no option for literal paths; "./" keeps a leading ":" from having a meaning.
    const input = batch.map((path) => `./${path}\0`).join("");
    const result = await runGit(["check-ignore", "--stdin", "-z"], root, undefined, {}, { input });
    // The exit status is 1 when nothing is ignored, so success is judged by the output.
    const answered = !result.spawnError && !result.timedOut && !result.overflowed && !result.stderr.trim();
    if (answered) return names(result.stdout).map((name) => name.slice("./".length));
    if (batch.length === 1 || result.spawnError || result.timedOut) return batch;
    // Git refuses the whole batch for one bad path, such as one in a submodule: try both halves.
    const half = Math.ceil(batch.length / 2);
    return [...(await ask(batch.slice(0, half))), ...(await ask(batch.slice(half)))];
  };
  // Git can't judge paths that lead through a link, so these are left out: the link has replaced a folder in which
  // they were.
  return eachBatch(
    paths.filter((path) => !liesBehindLink(root, path)),
    ask,
  );
}

async function eachBatch(
  paths: readonly string[],
  ask: (batch: readonly string[]) => Promise<readonly string[]>,
): Promise<Set<string>> {
  const found = new Set<string>();
  for (const batch of batched(paths)) for (const path of await ask(batch)) found.add(path);
  return found;
}

function batched(paths: readonly string[]): string[][] {
  const batches: string[][] = [];
  let room = 0;
  for (const path of paths) {
    const size = path.length + 1;
    if (batches.length === 0 || size > room) {
      batches.push([]);
      room = ARGUMENT_BUDGET;
    }
    batches.at(-1)?.push(path);
    room -= size;
  }
  return batches;
}

function names(output: string): string[] {
  return output.split("\0").filter((name) => name !== "");
}

function unique(paths: readonly string[]): string[] {
  return [...new Set(paths)];
}

/** Whether the path itself is a file or link of this repository, and does not lead elsewhere through a link. */
function isOwnFile(root: string, path: string): boolean {
  const entry = entryAt(join(root, path));
  if (!entry?.isFile() && !entry?.isSymbolicLink()) return false;
  return !liesBehindLink(root, path) && !liesInOtherRepository(root, path);
}

/**
 * Whether the path is in a submodule or another clone inside this repository, whose files are not in the snapshots.
 */
export function liesInOtherRepository(root: string, path: string): boolean {
  return parentsOf(path).some((parent) => entryAt(join(root, parent, ".git")) !== null);
}

/** Whether the path is a folder; a link to one does not count. */
function isFolder(path: string): boolean {
  return entryAt(path)?.isDirectory() ?? false;
}

export function entryAt(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

function liesBehindLink(root: string, path: string): boolean {
  return parentsOf(path).some((parent) => entryAt(join(root, parent))?.isSymbolicLink() ?? false);
}

/** The folders above a path, without the repository's own. */
function parentsOf(path: string): string[] {
  const parents = path.split("/").slice(0, -1);
  return parents.map((_, index) => parents.slice(0, index + 1).join("/"));
}

async function removeEmptyFolders(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    // Empty folders inside `.git` are needed by git.
    if (entry.isDirectory() && entry.name !== ".git") await removeEmptyFolders(join(folder, entry.name));
  }
  try {
    rmdirSync(folder);
  } catch {
    // The folder is not empty, so it stays.
  }
}
