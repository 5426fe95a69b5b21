import { join, posix } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { inTurns } from "../../waiting/in-turns.ts";
import { runGit } from "../command/run-git.ts";
import { eachBatch, heldPaths, names } from "./git-paths.ts";
import { isFolderName, isLeftOut } from "./new-files.ts";

// What the work has changed outside of the snapshots. An undo leaves it as it is, and names it.

/** Those of the places outside of the snapshots in which a file has changed, come or gone since then. */
export async function changedPlaces(
  repoRoot: string,
  commit: string,
  missingThen: ReadonlySet<string>,
  places: readonly string[],
  since: number,
): Promise<Set<string>> {
  if (places.length === 0) return new Set();
  const placesOf = (path: string) =>
    places.filter((place) => path === place || (isFolderName(place) && path.startsWith(place)));
  const held = await heldPaths(repoRoot, commit, places);
  const knownThen = new Set([...held].flatMap(placesOf));
  const changed = new Set(places.filter((place) => !isLeftOut(place, missingThen) && !knownThen.has(place)));
  const folders = places.filter((place) => isFolderName(place) && !changed.has(place));
  const args = ["--literal-pathspecs", "ls-files", "--others", "--exclude-standard", "-z", "--", ...folders];
  const listed = folders.length > 0 ? await runGit(args, repoRoot, { truncateStdout: true }) : null;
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
  return changed;
}

/**
 * What git ignores in folders that the work has made and an undo empties. If such a folder was only renamed, somebody's
 * settings have moved with it.
 */
export async function ignoredInNewFolders(
  repoRoot: string,
  commit: string,
  deleted: readonly string[],
): Promise<Set<string>> {
  const folders = [...new Set(deleted.flatMap(foldersAbove))];
  const known = await eachBatch(folders, async (batch) => {
    const args = ["--literal-pathspecs", "ls-tree", "-d", "--name-only", "-z", commit, "--", ...batch];
    const listed = await runGit(args, repoRoot);
    return listed.ok ? names(listed.stdout) : batch;
  });
  const made = new Set(folders.filter((folder) => !known.has(folder)));
  const outermost = [...made].filter((folder) => !made.has(posix.dirname(folder)));
  return eachBatch(outermost, async (batch) => {
    const which = ["--others", "--ignored", "--exclude-standard", "--directory"];
    const args = ["--literal-pathspecs", "ls-files", ...which, "-z", "--", ...batch];
    return names((await runGit(args, repoRoot)).stdout);
  });
}
