import type { Stats } from "node:fs";
import { basename, join } from "node:path";
import { readSmallFile } from "../../files/bounded-read.ts";
import { entryAt } from "../../files/entry-at.ts";
import { filterInTurns, inTurns } from "../../waiting/in-turns.ts";
import { quietGit } from "../command/run-git.ts";
import { wholeAnswer } from "../command/whole-answer.ts";
import { repositoryFolders } from "../repository.ts";
import { type Difference, isRepository } from "./compare-snapshots.ts";
import { databaseOf, filesInUse } from "./files-in-use.ts";
import { heldPaths, ignoredPaths, liesInOtherRepository } from "./git-paths.ts";
import { isLeftOut } from "./new-files.ts";
import { excludedNow, type StoringRules } from "./snapshot-notes.ts";
import { standingAt } from "./standing-files.ts";
import { ignoredThen, standingAsThen } from "./unpacked-snapshot.ts";
import type { WorkingTree } from "./working-tree.ts";

/** What is known of a path. */
export interface Facts {
  /** What the snapshot has there. It knows nothing of what git ignores, of other repositories and of what it left out. */
  before: "file" | "nothing" | "unknown";
  /** The database beside which it stood, and which has changed since: without it, this would damage that. */
  takenInBy?: string;
  /** Whether the same stands there now, byte for byte. Where the snapshot can't tell, by the file's time. */
  isSame: boolean;
  /** Who has written what stands there now. */
  writer: Writer;
  /** Whether a running program may write to it, or to the database of which it is a part. */
  isInUse: boolean;
}

/**
 * A file that the work has moved there from elsewhere may be the only copy. What somebody wrote later counts as such
 * where no snapshot has it; what a snapshot has is named before it is taken back.
 */
type Writer = "the work" | "somebody elsewhere" | "somebody later";

/** What is known of the work that a restore takes back. */
export interface WorkTimes {
  /**
   * The snapshots from after those pieces of the work that went on at that time. With a path, only of those that are
   * known to have written it.
   */
  workAt(time: number, path?: string): readonly string[];
  /** When the last part of the work began that changed the path; 0 if unknown. */
  lastBegun(path: string): number;
  /** What it has moved there from where no snapshot sees it. */
  movedIn?: ReadonlySet<string>;
}

const NO_TIMES: WorkTimes = { workAt: () => [], lastBegun: () => 0 };

interface Snapshot extends StoringRules {
  repoRoot: string;
  commit: string;
  /** Whether git now stores files by other rules than then. */
  hasOtherRules: boolean;
  /** What it, or the present tree, had to leave out. */
  missing: ReadonlySet<string>;
  /** When the work began. */
  since: number;
}

export async function gatherFacts(
  snapshot: Snapshot,
  paths: readonly string[],
  /** Between the snapshot and the present tree. */
  differences: ReadonlyMap<string, Difference>,
  times = NO_TIMES,
): Promise<Map<string, Facts>> {
  const databases = paths.map(databaseOf);
  const beforeOf = await lookedUp(snapshot, [...new Set([...paths, ...databases])], differences);
  const standing = new Map<string, Stats>();
  const takeTurns = inTurns();
  for (const path of paths) {
    await takeTurns();
    const isKnownSame = !differences.has(path) && beforeOf(path) !== "unknown";
    const file = isKnownSame ? undefined : standingAt(snapshot.repoRoot, path);
    if (file) standing.set(path, file);
  }
  const partlyHeld = await withoutChanges(snapshot.repoRoot, standing);
  // Git's ids tell what has changed, except after a change of its rules for storing files, for files that may have been
  // converted, and for those that the present tree lacks: git ignores them by now, or they have become too large.
  const doubtful = [...standing.keys()].filter((path) => {
    const { before, now } = differences.get(path) ?? {};
    return before && (snapshot.hasOtherRules || !now || before.id === now.id);
  });
  const same = await standingAsThen(snapshot, doubtful);

  const isInUse = await filesInUse(snapshot.repoRoot);
  const stoodIn = searchContents(snapshot.repoRoot);
  const facts = new Map<string, Facts>();
  for (const path of paths) {
    await takeTurns();
    const [difference, file] = [differences.get(path), standing.get(path)];
    const stored = difference?.now;
    const held = beforeOf(path);
    const before = held === "file" && partlyHeld.has(path) ? "unknown" : held;
    const isAsThen = !difference || same.has(path) || (!difference.before && !file);
    const isOld = file !== undefined && file.ctimeMs < snapshot.since;
    const database = databaseOf(path);
    const isTakenIn =
      !file &&
      database !== path &&
      (differences.has(database) || beforeOf(database) === "unknown") &&
      standingAt(snapshot.repoRoot, database) !== undefined;
    facts.set(path, {
      before,
      ...(isTakenIn && { takenInBy: database }),
      isSame: before === "unknown" ? isOld : isAsThen,
      writer: file ? await writerOf(snapshot, { path, file, stored }, stoodIn, times) : "the work",
      isInUse: isInUse(path),
    });
  }
  return facts;
}

/** Whether git may know the same bytes by another id than before, and other bytes by the same one. */
export function haveRulesChanged(
  { storedWith }: StoringRules,
  present: WorkingTree | null,
  differences: ReadonlyMap<string, Difference>,
): boolean {
  const now = present?.storedWith ?? storedWith;
  // An earlier version, which noted nothing, let the repository's filters run.
  const isSetOtherwise =
    storedWith.length > 0
      ? storedWith.join() !== now.join()
      : now.some((setting) => setting.startsWith("filter."));
  return isSetOtherwise || [...differences.keys()].some((path) => basename(path) === ".gitattributes");
}

/**
 * The databases whose latest changes may have stood beside them, in a file that git ignores: a snapshot then has an old
 * state of theirs, or none that is whole.
 */
async function withoutChanges(root: string, files: ReadonlyMap<string, Stats>): Promise<Set<string>> {
  const databases = [...files].filter(
    ([path, { size }]) => size > 0 && size % 512 === 0 && keepsChangesBeside(join(root, path)),
  );
  const beside = new Map(databases.map(([path]) => [`${path}-wal`, path]));
  const ignored = await ignoredPaths(root, [...beside.keys()]);
  return new Set([...ignored].flatMap((name) => beside.get(name) ?? []));
}

function keepsChangesBeside(file: string): boolean {
  const start = Buffer.alloc(20);
  try {
    readSmallFile(file, start, { followLinks: false });
  } catch {
    // It can't be read, so it is no database of the person's programs.
  }
  return start.toString("latin1", 0, 15) === "SQLite format 3" && start[18] === 2;
}

/** Answers what the snapshot has at each path. */
async function lookedUp(
  snapshot: Snapshot,
  paths: readonly string[],
  differences: ReadonlyMap<string, Difference>,
): Promise<(path: string) => Facts["before"]> {
  const { repoRoot, commit, missing } = snapshot;
  const others = paths.filter((path) => !differences.get(path)?.before);
  const ignored = await ignoredPaths(repoRoot, others);
  for (const path of await ignoredBefore(snapshot, others, differences)) ignored.add(path);
  const isOutOfSight = (path: string) =>
    ignored.has(path) || isLeftOut(path, missing) || liesInOtherRepository(repoRoot, path);
  const unseen = new Set(await filterInTurns(others, isOutOfSight));
  // Of a folder that was left out, the snapshot still has some files.
  const alike = [...unseen].filter((path) => !differences.has(path));
  const held = await heldPaths(repoRoot, commit, alike);
  return (path) => {
    const { before, now } = differences.get(path) ?? {};
    // A file name that is not valid text can't be passed to git.
    if (path.includes("\uFFFD") || isRepository(before) || isRepository(now)) return "unknown";
    if (before || held.has(path)) return "file";
    return unseen.has(path) ? "unknown" : "nothing";
  };
}

/** The paths that git ignored then, if it goes by other rules now: they may have been there all the same. */
async function ignoredBefore(
  snapshot: Snapshot,
  paths: readonly string[],
  differences: ReadonlyMap<string, Difference>,
): Promise<Iterable<string>> {
  const isRuleFile = (path: string) => basename(path) === ".gitignore";
  const repository = await repositoryFolders(snapshot.repoRoot);
  const excluded = new Set(repository && excludedNow(repository));
  const hasOtherRules =
    [...differences.keys()].some(isRuleFile) || snapshot.excluded.some((line) => !excluded.has(line));
  if (paths.length === 0 || !hasOtherRules) return [];
  const files = (await filesIn(snapshot.repoRoot, snapshot.commit)).map(({ path }) => path);
  return ignoredThen(snapshot, files.filter(isRuleFile), paths);
}

async function writerOf(
  { commit }: Snapshot,
  /** `stored` is what the present tree has of the file. */
  { path, file, stored }: { path: string; file: Stats; stored: Difference["now"] },
  stoodIn: ContentSearch,
  { workAt, lastBegun, movedIn }: WorkTimes,
): Promise<Writer> {
  // The work may have changed it since.
  if (movedIn?.has(path)) return "somebody elsewhere";
  const isOlder = file.mtimeMs < lastBegun(path);
  if (!stored) {
    // Nothing else has this state of the file, so its time alone doesn't make it the work's.
    if (workAt(file.mtimeMs, path).length > 0) return "the work";
    return isOlder ? "somebody elsewhere" : "somebody later";
  }
  if (!isOlder || stored.id === undefined) return "the work";
  // What was written while the work went on is the work's own if it stood in the repository after that.
  return (await stoodIn(stored.id, [commit, ...workAt(file.mtimeMs)])) ? "the work" : "somebody elsewhere";
}

type ContentSearch = (id: string, snapshots: readonly string[]) => Promise<boolean>;

/** Tells whether one of the snapshots has a content, by git's id. Git is asked once for each snapshot. */
function searchContents(repoRoot: string): ContentSearch {
  const known = new Map<string, ReadonlySet<string | undefined>>();
  return async (content, snapshots) => {
    for (const snapshot of snapshots) {
      const contents =
        known.get(snapshot) ?? new Set((await filesIn(repoRoot, snapshot)).map(({ id }) => id));
      known.set(snapshot, contents);
      if (contents.has(content)) return true;
    }
    return false;
  };
}

/** The snapshot's files. None when git can't tell: then a file may be the only copy. */
async function filesIn(repoRoot: string, snapshot: string): Promise<{ path: string; id?: string }[]> {
  const listed = await wholeAnswer(quietGit(["ls-tree", "-r", "-z", snapshot]), repoRoot).catch(() => []);
  return listed.filter(Boolean).map((line) => {
    const [about = "", path = ""] = line.split(/\t(.*)/s);
    const id = about.split(" ")[2];
    return { path, ...(id && { id }) };
  });
}

/** The files that the work may have converted, such as their line ends, so that git still knows them by the same ids. */
export async function perhapsConverted(
  { repoRoot, commit, ownBytes, hasOtherRules }: Snapshot,
  present: WorkingTree | null,
  differences: ReadonlyMap<string, Difference>,
  { workAt } = NO_TIMES,
): Promise<string[]> {
  const [before, now] = [new Set(ownBytes), new Set(present?.ownBytes)];
  const suspects = hasOtherRules
    ? (await filesIn(repoRoot, commit)).map(({ path }) => path)
    : [...before, ...now].filter((path) => before.has(path) !== now.has(path));
  return filterInTurns(suspects, (path) => {
    const file = differences.has(path) ? undefined : entryAt(join(repoRoot, path));
    return file?.isFile() === true && workAt(file.mtimeMs).length > 0;
  });
}
