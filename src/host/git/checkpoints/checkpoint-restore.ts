import { randomUUID } from "node:crypto";
import { chmodSync, lstatSync, rmdirSync, type Stats, statSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { log } from "../../diagnostics/log.ts";
import { isInsideProject } from "../../files/path-containment.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { CAPTURE_TIMEOUT_MS, commitWorkingTree, type WorkingTree } from "./working-tree.ts";

// Characters of paths in one command, well below what any system takes.
const ARGUMENT_BUDGET = 6000;

/** Paths relative to the repository, with "/" between their parts. */
interface RestorePlan {
  restored: string[];
  deleted: string[];
  unchanged: string[];
  /** Among `unchanged`: git can't tell whether they need anything. */
  leftOut: string[];
}

interface RestoreOutcome {
  failed: string[];
  /** Planned deletions that git ignores by now. */
  skipped: string[];
}

/**
 * What bringing these paths back to the checkpoint means. Where git cannot tell, the answer leans to leaving
 * files alone: neither an unknown path is deleted nor one that may be ignored.
 */
export async function planRestore(
  { commit, repoRoot, leftOut: unknownThen = [] }: CapturedCheckpoint,
  paths: readonly string[],
  /** The tree of the present, when it was just written. */
  present?: WorkingTree | null,
): Promise<RestorePlan> {
  const plan: RestorePlan = { restored: [], deleted: [], unchanged: [], leftOut: [] };
  const wanted = unique(paths.map((path) => repoPath(repoRoot, path)).filter((path) => path !== null));
  if (wanted.length === 0) return plan;
  const working = present === undefined ? await presentTree(repoRoot) : present;
  const changes = await neededChanges(repoRoot, commit, working, wanted);
  const ignored = await ignoredPaths(repoRoot, wanted);
  const unknown = new Set([...unknownThen, ...(working?.leftOut ?? [])]);
  for (const path of wanted) {
    const change = changes.get(path);
    // A name that is no text can't be handed to git.
    const isUnknown = change
      ? unknown.has(path) || path.includes("\uFFFD")
      : liesInOtherRepository(repoRoot, path);
    if (isUnknown) plan.leftOut.push(path);
    // What the checkpoint holds comes back, also when the turn had git ignore it.
    const isOff = plan.leftOut.includes(path) || (ignored.has(path) && change !== "restored");
    const isNeeded = change === "restored" || (change === "deleted" && isOwnFile(repoRoot, path));
    plan[change && isNeeded && !isOff ? change : "unchanged"].push(path);
  }
  return plan;
}

/** Changes the working tree only: the index, the branches and whatever the plan does not name stay. */
export async function applyRestore(
  { commit, repoRoot }: CapturedCheckpoint,
  plan: Pick<RestorePlan, "restored" | "deleted">,
): Promise<RestoreOutcome> {
  const outcome: RestoreOutcome = { failed: [], skipped: [] };
  const repository = await repositoryFolders(repoRoot);
  // An empty one of its own: somebody who commits at this moment holds the person's, whose marks count nothing here.
  const index = join(repository?.gitDir ?? repoRoot, `vorq-checkpoint-${randomUUID()}.index`);
  const restoreBatch = async (batch: readonly string[]): Promise<void> => {
    const args = ["--literal-pathspecs", "restore", "--source", commit, "--worktree", "--", ...batch];
    const modes = batch.map((path) => entryAt(join(repoRoot, path))?.mode);
    const run = () => runGit(args, repoRoot, CAPTURE_TIMEOUT_MS, { GIT_INDEX_FILE: index });
    let result = await run();
    // A git that was killed says nothing, and may have left a file half written.
    if (!result.ok && !result.timedOut && `${result.stderr}${result.spawnError}` === "") {
      await rm(`${index}.lock`, { force: true });
      result = await run();
    }
    for (const [place, path] of batch.entries()) keepPrivate(join(repoRoot, path), modes[place]);
    if (result.ok) return;
    if (batch.length > 1 && /did not match any file|could not fetch/.test(result.stderr)) {
      // Git stops at a name that it doesn't know, and at a file that a partial clone never had.
      const half = Math.ceil(batch.length / 2);
      await restoreBatch(batch.slice(0, half));
      return restoreBatch(batch.slice(half));
    }
    log("checkpoint", "restore falhou:", (result.stderr || result.spawnError).trim());
    outcome.failed.push(...batch);
  };
  const restore = async (paths: readonly string[]) => {
    for (const batch of batched(paths)) await restoreBatch(batch);
  };
  // Git would clear a folder that stands in a file's place, with all that is in it.
  const underFolders = plan.restored.filter((path) => isFolder(join(repoRoot, path)));
  await restore(plan.restored.filter((path) => !underFolders.includes(path)));

  // Asked again, since the rules of what to ignore may just have come back.
  const ignored = await ignoredPaths(repoRoot, plan.deleted);
  for (const path of plan.deleted) {
    if (ignored.has(path)) {
      outcome.skipped.push(path);
      continue;
    }
    // What has come back may have taken the file's place already.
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
  return outcome;
}

/** The working tree of this moment. */
export async function presentTree(repoRoot: string): Promise<WorkingTree | null> {
  const repository = await repositoryFolders(repoRoot);
  return repository && commitWorkingTree(repository, "vorq checkpoint");
}

/**
 * The paths that differ between the two commits or trees of each pair; a moved file counts at its old and its new
 * place. A pair that git no longer knows differs in nothing. Throws when git can't compare them.
 */
export async function changedBetween(
  repoRoot: string,
  pairs: readonly (readonly [before: string, after: string])[],
): Promise<string[][]> {
  const asked = [...new Set(pairs.flat())];
  const input = asked.map((name) => `${name}^{tree}\n`).join("");
  const found = await runGit(["cat-file", "--batch-check=%(objectname)"], repoRoot, undefined, {}, { input });
  const answers = found.stdout.split("\n");
  const trees = new Map(asked.map((name, index) => [name, /^[0-9a-f]+$/.exec(answers[index] ?? "")?.[0]]));
  const lines = pairs.map(([before, after]) => [trees.get(before), trees.get(after)]);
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
  return lines.map((line) => changes.get(line.join(" ")) ?? []);
}

const comparisonFailed = () =>
  t(
    "As alterações desde este pedido são grandes demais para comparar.",
    "The changes since this request are too large to compare.",
  );

/** Git writes every file anew, readable by all whom the system lets. */
function keepPrivate(file: string, mode: number | undefined): void {
  if (mode === undefined || (mode & 0o077) !== 0 || process.platform === "win32") return;
  const now = entryAt(file);
  if (now?.isFile()) chmodSync(file, now.mode & 0o700);
}

function repoPath(root: string, candidate: string): string | null {
  if (candidate.trim() === "") return null;
  const absolute = resolve(root, candidate);
  const path = relative(root, absolute);
  if (path === "" || path.startsWith("..") || isAbsolute(path)) return null;
  // Restoring replaces a link and never writes through it, so where the file's folder leads is what counts.
  return isInsideProject(dirname(absolute), root) ? path.split(sep).join("/") : null;
}

const REPOSITORY_MODE = "160000";

/**
 * What each path needs to be as in the commit; those missing in the answer are. The commit is compared with a tree
 * of the present and not with the working files, since the index does not know files that were never added, and git
 * would report each of them as gone.
 */
async function neededChanges(
  root: string,
  commit: string,
  present: WorkingTree | null,
  paths: readonly string[],
): Promise<Map<string, "restored" | "deleted">> {
  const compare = ["diff", "--raw", "--no-renames", "-z", commit, present?.tree ?? ""];
  const diff = present ? await runGit(compare, root) : null;
  if (!diff?.ok) {
    const held = await heldPaths(root, commit, paths);
    return new Map(paths.map((path) => [path, held.has(path) ? "restored" : "deleted"]));
  }
  const changes = new Map<string, "restored" | "deleted">();
  // Of a repository inside this one the commit knows the name alone: whatever lay in it is not to be brought back,
  // nor known to be new.
  const repositories = new Set<string>();
  const pieces = names(diff.stdout).values();
  for (const piece of pieces) {
    const path = pieces.next().value;
    const [before, after] = piece.slice(1).split(" ");
    if (path === undefined) break;
    if (before === REPOSITORY_MODE) repositories.add(path);
    else if (after !== REPOSITORY_MODE) changes.set(path, piece.endsWith(" A") ? "deleted" : "restored");
  }
  if (repositories.size === 0) return changes;
  return new Map(
    [...changes].filter(([path]) => !parentsOf(path).some((parent) => repositories.has(parent))),
  );
}

/** The paths that the commit holds, and those of which git cannot tell. */
function heldPaths(root: string, commit: string, paths: readonly string[]): Promise<Set<string>> {
  return eachBatch(paths, async (batch) => {
    const args = ["--literal-pathspecs", "ls-tree", "-r", "--name-only", "-z", commit, "--", ...batch];
    const result = await runGit(args, root);
    return result.ok ? names(result.stdout) : batch;
  });
}

/** The paths that git ignores, and those of which it cannot tell. */
function ignoredPaths(root: string, paths: readonly string[]): Promise<Set<string>> {
  const ask = async (batch: readonly string[]): Promise<readonly string[]> => {
    // This command takes no literal paths: "./" keeps a leading ":" from meaning something.
    const input = batch.map((path) => `./${path}\0`).join("");
    const result = await runGit(["check-ignore", "--stdin", "-z"], root, undefined, {}, { input });
    // It ends with status 1 when nothing is ignored, so only what it says counts.
    const answered = !result.spawnError && !result.timedOut && !result.overflowed && !result.stderr.trim();
    if (answered) return names(result.stdout).map((name) => name.slice("./".length));
    if (batch.length === 1 || result.spawnError || result.timedOut) return batch;
    // One path that git refuses, such as one in a submodule, must not speak for the others.
    const half = Math.ceil(batch.length / 2);
    return [...(await ask(batch.slice(0, half))), ...(await ask(batch.slice(half)))];
  };
  // Git does not judge what lies behind a link. Only a folder that the link replaced can have held such a path.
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

/** Whether a file of this repository stands at the path itself, and not merely where a link on the way leads. */
function isOwnFile(root: string, path: string): boolean {
  try {
    if (!statSync(join(root, path)).isFile() || liesBehindLink(root, path)) return false;
    return !liesInOtherRepository(root, path);
  } catch {
    return false;
  }
}

/** Whether it belongs to a submodule or a clone within this repository, whose snapshots hold nothing of it. */
export function liesInOtherRepository(root: string, path: string): boolean {
  return parentsOf(path).some((parent) => entryAt(join(root, parent, ".git")) !== null);
}

/** A link to a folder is none. */
function isFolder(path: string): boolean {
  return entryAt(path)?.isDirectory() ?? false;
}

function entryAt(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

function liesBehindLink(root: string, path: string): boolean {
  return parentsOf(path).some((parent) => entryAt(join(root, parent))?.isSymbolicLink() ?? false);
}

/** The folders that a path leads through, the repository's own left out. */
function parentsOf(path: string): string[] {
  const parents = path.split("/").slice(0, -1);
  return parents.map((_, index) => parents.slice(0, index + 1).join("/"));
}

async function removeEmptyFolders(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    // Git needs the empty folders of a repository.
    if (entry.isDirectory() && entry.name !== ".git") await removeEmptyFolders(join(folder, entry.name));
  }
  try {
    rmdirSync(folder);
  } catch {
    // Something else is in there, so the folder stays.
  }
}
