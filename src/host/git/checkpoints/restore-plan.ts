import { join, posix } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { filterInTurns } from "../../waiting/in-turns.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { differencesFrom, presentTree } from "./compare-snapshots.ts";
import { isDatabaseFolder, isLevelDb } from "./files-in-use.ts";
import { ignoredPaths, repoPaths } from "./git-paths.ts";
import { changedPlaces, ignoredInNewFolders } from "./left-as-is.ts";
import { isLeftOut } from "./new-files.ts";
import { type Facts, gatherFacts, haveRulesChanged, perhapsConverted, type WorkTimes } from "./path-facts.ts";
import { notedFiles } from "./snapshot-notes.ts";
import { isFolderAt } from "./standing-files.ts";
import type { WorkingTree } from "./working-tree.ts";

/** Paths relative to the repository, with "/" between their parts. */
export interface RestorePlan {
  restored: string[];
  deleted: string[];
  /** The folders that the work has made for deleted files, the outermost first: they go too if nothing else is in them. */
  madeFolders?: readonly string[];
  unchanged: string[];
  /** Changed files that are left as they are: git ignores or can't store them, or they are repositories. */
  leftOut: string[];
  /** Those among them that stay only since a running program may write to them. */
  inUse?: readonly string[];
  /** Restored parts of databases, after these: they only come back together with them. */
  takenIn?: ReadonlyMap<string, string>;
  /** Deleted paths whose content is that of a restored one: the same file under another name. */
  moved?: ReadonlyMap<string, string>;
}

type Decision = "restored" | "deleted" | "unchanged" | "leftOut" | "inUse";

/** What an undo does with a path: the first line that fits. */
function decisionFor({ before, isSame, writer, isInUse }: Facts): Decision {
  if (writer === "somebody later") return "leftOut";
  if (isSame) return "unchanged";
  if (before === "unknown" || (before === "nothing" && writer === "somebody elsewhere")) return "leftOut";
  if (isInUse) return "inUse";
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
  times?: WorkTimes,
): Promise<RestorePlan> {
  const { commit, repoRoot } = checkpoint;
  const wanted = await repoPaths(repoRoot, paths);
  const working = present === undefined ? await presentTree(repoRoot) : present;
  const differences = await differencesFrom(repoRoot, commit, working, wanted);
  const noted = await notedFiles(repoRoot, commit);
  const missingThen = new Set([...(checkpoint.leftOut ?? []), ...noted.leftOut]);
  const missing = new Set([...missingThen, ...(working?.leftOut ?? [])]);

  const snapshot = {
    ...noted,
    repoRoot,
    commit,
    missing,
    since,
    hasOtherRules: haveRulesChanged(noted, working, differences),
  };
  const converted = await perhapsConverted(snapshot, working, differences, times);
  for (const path of converted) differences.set(path, { before: {}, now: {} });
  const facts = await gatherFacts(snapshot, [...new Set([...wanted, ...converted])], differences, times);
  const decisions = new Map([...facts].map(([path, known]) => [path, decisionFor(known)]));
  const torn = await tornDatabases(repoRoot, decisions, [...differences.keys(), ...missing]);
  for (const path of torn) decisions.set(path, "inUse");
  const takenIn = new Map<string, string>();
  for (const [path, { takenInBy }] of facts) {
    if (takenInBy === undefined) continue;
    const comesBack = [path, takenInBy].every((one) => decisions.get(one) === "restored");
    // At the end, since its database has to be there first.
    decisions.delete(path);
    decisions.set(path, comesBack ? "restored" : "unchanged");
    if (comesBack) takenIn.set(path, takenInBy);
    // The work's changes are in the database now, which stays as it is.
    else if (!decisions.has(takenInBy)) decisions.set(takenInBy, "leftOut");
  }
  const those = (...wished: Decision[]) =>
    [...decisions].flatMap(([path, decision]) => (wished.includes(decision) ? [path] : []));

  const restored = those("restored");
  const deleted = those("deleted");
  const inUse = those("inUse");
  const oldNames = new Map(restored.map((path) => [differences.get(path)?.before?.id, path]));
  oldNames.delete(undefined);
  const moved = deleted.flatMap((path): [string, string][] => {
    const oldName = oldNames.get(differences.get(path)?.now?.id);
    return oldName === undefined ? [] : [[path, oldName]];
  });
  // A folder that the work has renamed is older than the work. Its files come back to where no folder is now.
  const isHomeless = (path: string) => !isFolderAt(repoRoot, posix.dirname(path));
  const homeless = new Set((await filterInTurns(restored, isHomeless)).map((path) => posix.basename(path)));
  const renamedFolders = new Set(
    deleted.filter((path) => homeless.has(posix.basename(path))).flatMap(foldersAbove),
  );
  const isMade = (folder: string) =>
    renamedFolders.has(folder) || (entryAt(join(repoRoot, folder))?.birthtimeMs ?? 0) >= since;
  const madeFolders = await filterInTurns([...new Set(deleted.flatMap(foldersAbove))], isMade);
  const places = await changedPlaces(repoRoot, commit, missingThen, [...missing], since);
  const leftOut = new Set([
    ...[...those("leftOut"), ...inUse].filter((path) => !isLeftOut(path, places)),
    // The snapshot may still have a file that is too large by now.
    ...[...places].filter((place) => decisions.get(place) !== "restored"),
    ...(await ignoredInNewFolders(repoRoot, commit, deleted)),
  ]);
  return {
    ...{ restored, deleted, unchanged: those("unchanged", "leftOut", "inUse"), leftOut: [...leftOut] },
    ...(inUse.length > 0 && { inUse }),
    ...(takenIn.size > 0 && { takenIn }),
    ...(moved.length > 0 && { moved: new Map(moved) }),
    ...(madeFolders.length > 0 && { madeFolders }),
  };
}

/**
 * The files of databases that would be taken back while others of the same database stay as they are: it would no longer
 * start, or lose what it holds. `changed` has all places that may differ from the snapshot.
 */
async function tornDatabases(
  root: string,
  decisions: ReadonlyMap<string, Decision>,
  changed: readonly string[],
): Promise<string[]> {
  const isTakenBack = (path: string) => ["restored", "deleted"].includes(decisions.get(path) ?? "");
  const takenBack = [...decisions.keys()].filter(isTakenBack);
  const staying = changed.filter((place) => !isTakenBack(place) && decisions.get(place) !== "unchanged");
  const isDatabase = (folder: string) => isDatabaseFolder(join(root, folder));
  const databases = await filterInTurns([...new Set(takenBack.flatMap(foldersAbove))], isDatabase);
  // Many projects have git ignore "*.log", and so the latest changes of such a database. One that the work has made goes.
  const older = databases.filter((folder) => decisions.get(`${folder}/CURRENT`) !== "deleted");
  const logs = older.filter((folder) => isLevelDb(join(root, folder))).map((folder) => `${folder}/1.log`);
  staying.push(...(await ignoredPaths(root, logs)));
  const isTorn = (folder: string) =>
    staying.some((place) => place.startsWith(`${folder}/`) || `${folder}/`.startsWith(place));
  const torn = new Set(await filterInTurns(databases, isTorn));
  return takenBack.filter((path) => foldersAbove(path).some((folder) => torn.has(folder)));
}
