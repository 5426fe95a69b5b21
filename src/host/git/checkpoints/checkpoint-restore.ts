import { chmodSync, lstatSync, rmdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, posix, relative, resolve, sep } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { isInsideProject } from "../../files/path-containment.ts";
import { flushed } from "../../files/private-file.ts";
import { filterInTurns, inTurns, mapInTurns } from "../../waiting/in-turns.ts";
import { quietGit, runGit } from "../command/run-git.ts";
import { wholeAnswer } from "../command/whole-answer.ts";
import { repositoryFolders } from "../repository.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { isFolderName, isLeftOut } from "./new-files.ts";
import { entryAt, liesBehindLink, parentsOf, StandingFiles } from "./standing-files.ts";
import { stillTheSame, unpackSnapshot } from "./unpacked-snapshot.ts";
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
export interface RestorePlan {
  restored: string[];
  deleted: string[];
  unchanged: string[];
  /** Changed files that are left as they are: git ignores or can't store them, or they are repositories. */
  leftOut: string[];
  /** Deleted paths whose content is that of a restored one: the same file under another name. */
  moved?: ReadonlyMap<string, string>;
  /** Restored paths at which a file stands that the work only moved there: the new names under which these stay. */
  renamed?: ReadonlyMap<string, string>;
}

/** What is known of the work that a restore takes back. */
export interface WorkTimes {
  /** The snapshots from after those pieces of the work that went on at that time. */
  workAt(time: number): readonly string[];
  /** When the last part of the work began that changed the path; 0 if unknown. */
  lastBegun(path: string): number;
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
  /** When the work began: changes to files that are not in the snapshots are only known by their time. */
  since = Number.POSITIVE_INFINITY,
  times?: WorkTimes,
): Promise<RestorePlan> {
  const plan: RestorePlan = { restored: [], deleted: [], unchanged: [], leftOut: [] };
  const oldNames = new Map<string, string>();
  const wanted = await repoPaths(repoRoot, paths);
  const working = present === undefined ? await presentTree(repoRoot) : present;
  const changes = await neededChanges(repoRoot, commit, working, wanted);
  if ([...changes.keys()].some(isRuleFile)) {
    const changed = wanted.filter((path) => changes.get(path)?.change === "restored");
    for (const path of await untouched(repoRoot, commit, changed)) changes.delete(path);
  }
  const ignored = await ignoredPaths(repoRoot, wanted);
  const missingThen = new Set([...unknownThen, ...(await notedFiles(repoRoot, commit)).leftOut]);
  const missing = new Set([...missingThen, ...(working?.leftOut ?? [])]);
  const writtenAt = (path: string) => entryAt(join(repoRoot, path))?.mtimeMs;
  // What is only left out since then is in the checkpoint. Its time tells whether the work has written it.
  const held = wanted.filter((path) => {
    const time = changes.get(path)?.isGone && isLeftOut(path, missing) ? writtenAt(path) : undefined;
    return time !== undefined && !isLeftOut(path, missingThen) && times?.workAt(time).length;
  });
  for (const path of held.length > 0 ? await untouched(repoRoot, commit, held) : []) changes.delete(path);
  const comparable = new Set(held);
  const isMissing = (path: string, { change, isGone }: Needed) =>
    isLeftOut(path, missing) &&
    !comparable.has(path) &&
    (change === "deleted" || (isGone && writtenAt(path) !== undefined));
  const broughtIn = await onlyMoved(repoRoot, commit, changes, wanted, times);
  const renamed = new Map<string, string>();
  const unseen = wanted.filter((path) => !changes.has(path) && isLeftOut(path, missing));
  // Of a folder that was left out, the snapshots still have some files.
  const known = await heldPaths(repoRoot, commit, unseen);
  const takeTurns = inTurns();
  for (const path of wanted) {
    await takeTurns();
    const needed = changes.get(path);
    const { change, content } = needed ?? {};
    // A file name that is not valid text can't be passed to git.
    const isUnknown = needed
      ? change === "repository" ||
        (change === "deleted" && broughtIn.has(path)) ||
        isMissing(path, needed) ||
        path.includes("\uFFFD")
      : ignored.has(path) ||
        liesInOtherRepository(repoRoot, path) ||
        (isLeftOut(path, missing) && !known.has(path));
    if (isUnknown) plan.leftOut.push(path);
    // Files in the checkpoint are restored even if the turn made git ignore them.
    const isOff = isUnknown || (ignored.has(path) && change !== "restored");
    const isNeeded = change === "restored" || (change === "deleted" && isOwnFile(repoRoot, path));
    const list = isNeeded && !isOff ? change : "unchanged";
    plan[list].push(path);
    if (list === "restored" && content) oldNames.set(content, path);
    if (list === "restored" && broughtIn.has(path)) {
      renamed.set(
        path,
        freeName(path, (name) => changes.has(name) || writtenAt(name) !== undefined),
      );
    }
  }
  const moved = plan.deleted.flatMap((path): [string, string][] => {
    const oldName = oldNames.get(changes.get(path)?.content ?? "");
    return oldName === undefined ? [] : [[path, oldName]];
  });
  const changed = new Set(await changedPlaces(repoRoot, commit, missingThen, [...missing], since));
  const leftOut = [
    ...plan.leftOut.filter((path) => !isLeftOut(path, changed)),
    ...changed,
    ...(await ignoredInNewFolders(repoRoot, commit, plan.deleted)),
  ];
  return {
    ...{ ...plan, leftOut },
    ...(moved.length > 0 && { moved: new Map(moved) }),
    ...(renamed.size > 0 && { renamed }),
  };
}

/**
 * Those of the paths at which a file stands that the work has not written but moved there, from a place that the
 * checkpoint doesn't have: it may be the only copy.
 */
async function onlyMoved(
  repoRoot: string,
  commit: string,
  changes: ReadonlyMap<string, Needed>,
  paths: readonly string[],
  times: WorkTimes | undefined,
): Promise<Set<string>> {
  const contents = new Map<string, ReadonlySet<string | undefined>>();
  const contentsOf = async (snapshot: string) => {
    const known = contents.get(snapshot);
    if (known) return known;
    // If git can't tell, the file may be the only copy.
    const listed = await wholeAnswer(quietGit(["ls-tree", "-r", "-z", snapshot]), repoRoot).catch(() => []);
    const found = new Set(listed.map((line) => line.split(/[ \t]/, 3)[2]));
    contents.set(snapshot, found);
    return found;
  };
  const moved = new Set<string>();
  const takeTurns = inTurns();
  for (const path of times ? paths : []) {
    await takeTurns();
    const now = changes.get(path)?.now;
    const entry = now ? entryAt(join(repoRoot, path)) : null;
    if (!times || !entry?.isFile() || entry.mtimeMs >= times.lastBegun(path)) continue;
    // What was written while the work went on is the work's own if it stood in the repository after that.
    const snapshots = [commit, ...times.workAt(entry.mtimeMs)];
    const stood = await Promise.all(snapshots.map(contentsOf));
    if (!stood.some((all) => all.has(now))) moved.add(path);
  }
  return moved;
}

/**
 * What git ignores in folders that the work has made and an undo empties. If such a folder was only renamed, somebody's
 * settings have moved with it.
 */
async function ignoredInNewFolders(
  repoRoot: string,
  commit: string,
  deleted: readonly string[],
): Promise<string[]> {
  const folders = unique(deleted.flatMap(parentsOf));
  const known = await eachBatch(folders, async (batch) => {
    const args = ["--literal-pathspecs", "ls-tree", "-d", "--name-only", "-z", commit, "--", ...batch];
    const listed = await runGit(args, repoRoot);
    return listed.ok ? names(listed.stdout) : batch;
  });
  const made = new Set(folders.filter((folder) => !known.has(folder)));
  const outermost = [...made].filter((folder) => !made.has(posix.dirname(folder)));
  const ignored = await eachBatch(outermost, async (batch) => {
    const which = ["--others", "--ignored", "--exclude-standard", "--directory"];
    const args = ["--literal-pathspecs", "ls-files", ...which, "-z", "--", ...batch];
    return names((await runGit(args, repoRoot)).stdout);
  });
  return [...ignored];
}

/** "logo-2.png" for "logo.png". */
function freeName(path: string, isTaken: (name: string) => boolean): string {
  const { dir, name, ext } = posix.parse(path);
  for (let number = 2; ; number++) {
    const free = posix.join(dir, `${name}-${number}${ext}`);
    if (!isTaken(free)) return free;
  }
}

/** Those of the places outside of the snapshots in which a file has changed, come or gone since then. */
async function changedPlaces(
  repoRoot: string,
  commit: string,
  missingThen: ReadonlySet<string>,
  places: readonly string[],
  since: number,
): Promise<string[]> {
  if (places.length === 0) return [];
  const placesOf = (path: string) =>
    places.filter((place) => path === place || (isFolderName(place) && path.startsWith(place)));
  const held = await heldPaths(repoRoot, commit, places);
  const knownThen = new Set([...held].flatMap(placesOf));
  const changed = new Set(places.filter((place) => !isLeftOut(place, missingThen) && !knownThen.has(place)));
  const folders = places.filter((place) => isFolderName(place) && !changed.has(place));
  const args = ["--literal-pathspecs", "ls-files", "--others", "--exclude-standard", "-z", "--", ...folders];
  const listed =
    folders.length > 0 ? await runGit(args, repoRoot, undefined, {}, { truncateStdout: true }) : null;
  const files = names(listed?.stdout ?? "").filter((path) => !held.has(path));
  // A folder's own time tells of files that are gone.
  const inside = new Set(
    files.flatMap((path) => [path, ...foldersAbove(path).map((folder) => `${folder}/`)]),
  );
  const takeTurns = inTurns();
  for (const path of [...places, ...inside]) {
    await takeTurns();
    const isChanged = (entryAt(join(repoRoot, path))?.ctimeMs ?? Number.POSITIVE_INFINITY) >= since;
    if (isChanged) for (const place of placesOf(path)) changed.add(place);
  }
  return [...changed];
}

/** Whether the file tells git how to convert others. */
const isRuleFile = (path: string) => basename(path) === ".gitattributes";

async function untouched(repoRoot: string, commit: string, paths: readonly string[]): Promise<string[]> {
  const repository = await repositoryFolders(repoRoot);
  if (!repository) return [];
  const { ownBytes } = await notedFiles(repoRoot, commit);
  return stillTheSame(repository, commit, ownBytes, paths);
}

/**
 * Changes the working tree only: the index, the branches and whatever the plan does not name stay. A file that
 * somebody has saved after `plannedAt` stays too, as a failure.
 */
export async function applyRestore(
  { commit, repoRoot }: CapturedCheckpoint,
  plan: Pick<RestorePlan, "restored" | "deleted" | "moved" | "renamed">,
  plannedAt = Number.POSITIVE_INFINITY,
): Promise<RestoreOutcome> {
  const outcome: RestoreOutcome = { failed: [], skipped: [] };
  const standing = new StandingFiles(repoRoot);
  await standing.look([...plan.restored, ...plan.deleted], plannedAt);
  const takeTurns = inTurns();
  const restored =
    plan.restored.length > 0 ? await unpackedFiles(repoRoot, commit, plan.restored) : undefined;
  const restoreBatch = async (batch: readonly string[], isWhole = true): Promise<void> => {
    // A large file that was never downloaded can be restored as its pointer.
    const environment: Record<string, string> = isWhole ? {} : { GIT_LFS_SKIP_SMUDGE: "1" };
    const write = () => restored?.write(batch, environment);
    let result = await write();
    // Git prints nothing when it is killed: try again.
    const isKilled =
      result?.ok === false && !result.timedOut && `${result.stderr}${result.spawnError}` === "";
    if (isKilled) result = await write();
    if (restored && result?.ok) {
      // Their names could reach the disk before them, and a power failure would leave empty files.
      const places = batch.map(restored.placeOf);
      const files = await filterInTurns(places, (file) => entryAt(file)?.isFile() === true);
      await Promise.all(files.map((file) => flushed(file)));
      for (const path of batch) {
        await takeTurns();
        try {
          const keptAs = plan.renamed?.get(path);
          if (keptAs) await standing.replaceKeeping(path, restored.prepared(path), keptAs);
          else await standing.replace(path, restored.prepared(path));
        } catch (error) {
          log("checkpoint", "não foi possível restaurar", path, errorMessage(error));
          outcome.failed.push(path);
        }
      }
      return;
    }
    if (restored && batch.length > 1 && !result?.timedOut && outcome.failed.length < MAX_SINGLE_FAILURES) {
      // Find out which file fails by trying both halves.
      const half = Math.ceil(batch.length / 2);
      await restoreBatch(batch.slice(0, half));
      return restoreBatch(batch.slice(half));
    }
    if (isWhole && result?.stderr.includes("smudge filter lfs")) return restoreBatch(batch, false);
    log("checkpoint", "restore falhou:", (result?.stderr || result?.spawnError)?.trim());
    outcome.failed.push(...batch);
  };
  const restore = async (paths: readonly string[]) => {
    for (const batch of batched(paths)) await restoreBatch(batch);
  };
  // Git would delete a folder with all its content to put the file in its place.
  const underFolders = await filterInTurns(plan.restored, (path) => isFolder(join(repoRoot, path)));
  await restore(plan.restored.filter((path) => !underFolders.includes(path)));
  // Checked again, since the restored files may include git's ignore rules.
  const ignored = await ignoredPaths(repoRoot, plan.deleted);
  for (const path of plan.deleted) {
    await takeTurns();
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
      standing.remove(path);
    } catch (error) {
      log("checkpoint", "não foi possível remover", path, errorMessage(error));
      outcome.failed.push(path);
    }
  }

  for (const path of underFolders) await removeEmptyFolders(join(repoRoot, path));
  const blocked = underFolders.filter((path) => isFolder(join(repoRoot, path)));
  outcome.failed.push(...blocked);
  await restore(underFolders.filter((path) => !blocked.includes(path)));
  await restored?.remove();
  return outcome;
}

/** Unpacks a snapshot's files, which then get their modes. */
async function unpackedFiles(repoRoot: string, commit: string, paths: readonly string[]) {
  const repository = await repositoryFolders(repoRoot);
  if (!repository) return undefined;
  const noted = await notedFiles(repoRoot, commit);
  const snapshot = await unpackSnapshot(repository, commit, noted.ownBytes).catch((error) =>
    log("checkpoint", errorMessage(error)),
  );
  if (!snapshot) return undefined;
  const ownersOnly = new Set([
    ...noted.ownersOnly,
    ...(await filterInTurns(paths, (path) => isForOwnerOnly(entryAt(join(repoRoot, path))))),
  ]);
  // Some people tell git to ignore modes. Files then keep the ones that they have now.
  const modes = await runGit(["config", "--type=bool", "core.fileMode"], repoRoot);
  const gitKeepsModes = modes.stdout.trim() !== "false";
  const prepared = (path: string) => {
    const [file, now] = [snapshot.placeOf(path), entryAt(join(repoRoot, path))];
    if (!entryAt(file)?.isFile()) return file;
    if (!gitKeepsModes && now?.isFile()) chmodSync(file, now.mode & 0o777);
    // Git writes every file with the usual rights.
    if (ownersOnly.has(path)) chmodSync(file, lstatSync(file).mode & 0o700);
    return file;
  };
  return { ...snapshot, prepared };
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

/** The paths relative to the repository, without those that lead out of it. */
async function repoPaths(root: string, candidates: readonly string[]): Promise<string[]> {
  const known = new Map<string, boolean>();
  const isInside = (folder: string) => {
    const answer = known.get(folder) ?? isInsideProject(folder, root);
    known.set(folder, answer);
    return answer;
  };
  const found = await mapInTurns(candidates, (candidate) => {
    if (candidate.trim() === "") return [];
    const absolute = resolve(root, candidate);
    const path = relative(root, absolute);
    if (path === "" || path.startsWith("..") || isAbsolute(path)) return [];
    // Only the file's folder has to be inside: restoring replaces a link at the path itself and never writes through
    // it.
    return isInside(dirname(absolute)) ? [path.split(sep).join("/")] : [];
  });
  return unique(found.flat());
}

const REPOSITORY_MODE = "160000";

interface Needed {
  change: "restored" | "deleted" | "repository";
  /** Git's id of the old or new content. */
  content?: string;
  /** Git's id of what stands there. */
  now?: string;
  /** The file is not in the present tree. */
  isGone?: boolean;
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
    else if (piece.endsWith(" A"))
      changes.set(path, { change: "deleted", content: contentNow, now: contentNow });
    else if (piece.endsWith(" D"))
      changes.set(path, { change: "restored", content: contentBefore, isGone: true });
    else changes.set(path, { change: "restored", content: contentBefore, now: contentNow });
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
export async function ignoredPaths(root: string, paths: readonly string[]): Promise<Set<string>> {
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
  return eachBatch(await filterInTurns(paths, (path) => !liesBehindLink(root, path)), ask);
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
