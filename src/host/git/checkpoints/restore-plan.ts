import type { Stats } from "node:fs";
import { basename, join, posix } from "node:path";
import { filterInTurns, inTurns } from "../../waiting/in-turns.ts";
import { quietGit } from "../command/run-git.ts";
import { wholeAnswer } from "../command/whole-answer.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { type Difference, differencesFrom, presentTree } from "./compare-snapshots.ts";
import { heldPaths, ignoredPaths, liesInOtherRepository, repoPaths } from "./git-paths.ts";
import { changedPlaces, ignoredInNewFolders } from "./left-as-is.ts";
import { isLeftOut } from "./new-files.ts";
import { entryAt, standingAt } from "./standing-files.ts";
import { standingAsThen } from "./unpacked-snapshot.ts";
import { notedFiles, type WorkingTree } from "./working-tree.ts";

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

const NO_TIMES: WorkTimes = { workAt: () => [], lastBegun: () => 0 };

/** What is known of a path. */
interface Facts {
  /** What the snapshot has there. It knows nothing of what git ignores, of other repositories and of what it left out. */
  before: "file" | "nothing" | "unknown";
  /** Whether the same stands there now. */
  isSame: boolean;
  /** Who has written what stands there now. */
  writer: Writer;
}

/**
 * A file that the work has moved there from elsewhere may be the only copy. What somebody wrote later counts as such
 * where no snapshot has it; what a snapshot has is named before it is taken back.
 */
type Writer = "the work" | "somebody elsewhere" | "somebody later";

type Decision = "restored" | "renamed" | "deleted" | "unchanged" | "leftOut";

/** What an undo does with a path: the first line that fits. */
function decisionFor({ before, isSame, writer }: Facts): Decision {
  if (before === "unknown" || writer === "somebody later") return "leftOut";
  if (isSame) return "unchanged";
  if (writer === "somebody elsewhere") return before === "file" ? "renamed" : "leftOut";
  return before === "file" ? "restored" : "deleted";
}

/**
 * Plans how to bring these paths back to the checkpoint. Where git can't tell, files are left alone: no unknown path
 * is deleted, and none that may be ignored.
 */
export async function planRestore(
  checkpoint: CapturedCheckpoint,
  paths: readonly string[],
  /** The present working tree, if it has just been stored. */
  present?: WorkingTree | null,
  /** When the work began: changes to files that are not in the snapshots are only known by their time. */
  since = Number.POSITIVE_INFINITY,
  times = NO_TIMES,
): Promise<RestorePlan> {
  const { commit, repoRoot } = checkpoint;
  const wanted = await repoPaths(repoRoot, paths);
  const working = present === undefined ? await presentTree(repoRoot) : present;
  const differences = await differencesFrom(repoRoot, commit, working, wanted);
  const noted = await notedFiles(repoRoot, commit);
  const missingThen = new Set([...(checkpoint.leftOut ?? []), ...noted.leftOut]);
  const missing = new Set([...missingThen, ...(working?.leftOut ?? [])]);

  const snapshot = { repoRoot, commit, ownBytes: noted.ownBytes };
  const facts = await gatherFacts(snapshot, wanted, differences, missing, times);
  const decisions = new Map([...facts].map(([path, known]) => [path, decisionFor(known)]));
  const those = (...wished: Decision[]) =>
    [...decisions].flatMap(([path, decision]) => (wished.includes(decision) ? [path] : []));

  const restored = those("restored", "renamed");
  const deleted = those("deleted");
  const isTaken = (name: string) => differences.has(name) || entryAt(join(repoRoot, name)) !== null;
  const renamed = those("renamed").map((path): [string, string] => [path, freeName(path, isTaken)]);
  const oldNames = new Map(restored.map((path) => [differences.get(path)?.before?.id, path]));
  oldNames.delete(undefined);
  const moved = deleted.flatMap((path): [string, string][] => {
    const oldName = oldNames.get(differences.get(path)?.now?.id);
    return oldName === undefined ? [] : [[path, oldName]];
  });
  const places = await changedPlaces(repoRoot, commit, missingThen, [...missing], since);
  const leftOut = [
    ...those("leftOut").filter((path) => !isLeftOut(path, places)),
    ...places,
    ...(await ignoredInNewFolders(repoRoot, commit, deleted)),
  ];
  return {
    ...{ restored, deleted, unchanged: those("unchanged", "leftOut"), leftOut },
    ...(moved.length > 0 && { moved: new Map(moved) }),
    ...(renamed.length > 0 && { renamed: new Map(renamed) }),
  };
}

interface Snapshot {
  repoRoot: string;
  commit: string;
  /** The files to which none of git's rules may be applied. */
  ownBytes: readonly string[];
}

async function gatherFacts(
  snapshot: Snapshot,
  paths: readonly string[],
  differences: ReadonlyMap<string, Difference>,
  /** What the snapshot or the present tree had to leave out. */
  missing: ReadonlySet<string>,
  times: WorkTimes,
): Promise<Map<string, Facts>> {
  const { repoRoot, commit } = snapshot;
  const ignored = await ignoredPaths(repoRoot, paths);
  const isOutOfSight = (path: string) =>
    ignored.has(path) || isLeftOut(path, missing) || liesInOtherRepository(repoRoot, path);
  const alike = paths.filter((path) => !differences.has(path) && isOutOfSight(path));
  const held = await heldPaths(repoRoot, commit, alike);
  const before = (path: string) => {
    const difference = differences.get(path);
    // A file name that is not valid text can't be passed to git.
    if (path.includes("\uFFFD") || difference?.before?.isRepository || difference?.now?.isRepository)
      return "unknown";
    if (difference?.before || held.has(path)) return "file";
    return isOutOfSight(path) ? "unknown" : "nothing";
  };

  const standing = new Map<string, Stats>();
  for (const path of await filterInTurns(paths, (path) => differences.has(path))) {
    const entry = standingAt(repoRoot, path);
    if (entry) standing.set(path, entry);
  }
  // Git's ids don't tell whether a file has changed if the present tree doesn't have it, or if git's rules for storing
  // files have changed: then the bytes are compared.
  const haveRulesChanged = [...differences.keys()].some((path) => basename(path) === ".gitattributes");
  const isDoubtful = (path: string) => {
    const difference = differences.get(path);
    return standing.has(path) && difference?.before && (haveRulesChanged || !difference.now);
  };
  const same = await standingAsThen(snapshot, paths.filter(isDoubtful));

  const writerOf = findWriters(snapshot, times);
  const facts = new Map<string, Facts>();
  const takeTurns = inTurns();
  for (const path of paths) {
    await takeTurns();
    const [difference, file] = [differences.get(path), standing.get(path)];
    facts.set(path, {
      before: before(path),
      isSame: !difference || same.has(path) || (!difference.before && !file),
      writer: difference && file ? await writerOf(path, file.mtimeMs, difference.now) : "the work",
    });
  }
  return facts;
}

function findWriters({ repoRoot, commit }: Snapshot, { workAt, lastBegun }: WorkTimes) {
  const contents = new Map<string, ReadonlySet<string | undefined>>();
  const contentsOf = async (tree: string) => {
    const known = contents.get(tree);
    if (known) return known;
    // If git can't tell, the file may be the only copy.
    const listed = await wholeAnswer(quietGit(["ls-tree", "-r", "-z", tree]), repoRoot).catch(() => []);
    const found = new Set(listed.map((line) => line.split(/[ \t]/, 3)[2]));
    contents.set(tree, found);
    return found;
  };
  /** `stored` is what the present tree has of the file. */
  return async (path: string, writtenAt: number, stored: Difference["now"]): Promise<Writer> => {
    const isOlder = writtenAt < lastBegun(path);
    const after = workAt(writtenAt);
    if (!stored) return after.length > 0 ? "the work" : isOlder ? "somebody elsewhere" : "somebody later";
    if (!isOlder || stored.id === undefined) return "the work";
    // What was written while the work went on is the work's own if it stood in the repository after that.
    for (const tree of [commit, ...after]) if ((await contentsOf(tree)).has(stored.id)) return "the work";
    return "somebody elsewhere";
  };
}

/** "logo-2.png" for "logo.png". */
function freeName(path: string, isTaken: (name: string) => boolean): string {
  const { dir, name, ext } = posix.parse(path);
  for (let number = 2; ; number++) {
    const free = posix.join(dir, `${name}-${number}${ext}`);
    if (!isTaken(free)) return free;
  }
}
