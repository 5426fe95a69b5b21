import { join } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { findMovedAway } from "../../git/checkpoints/file-numbers.ts";
import { heldPaths, names } from "../../git/checkpoints/git-paths.ts";
import type { WorkingTree } from "../../git/checkpoints/working-tree.ts";
import { runGit } from "../../git/command/run-git.ts";
import { filterInTurns } from "../../waiting/in-turns.ts";
import type { TurnRecord } from "../records/turn-records.ts";
import { driveClock } from "./drive-clock.ts";

/** How alike two files have to be, so that one counts as the other under a new name. */
const ALIKE = "10%";

/**
 * The files that the work has moved here from outside of the project, or from where git ignores them: those of the new
 * ones that are older than the work, and that the snapshot from before it has under no other name. They may be the only
 * copies, and the next edit would hide their age.
 */
export async function filesMovedIn(
  root: string,
  created: readonly string[],
  since: number,
  [start, end]: readonly [start: string, end: string],
): Promise<string[]> {
  if (created.length === 0) return [];
  const { ahead, tick } = await driveClock(root);
  const isOlder = (path: string) => {
    const { birthtimeMs = 0 } = entryAt(join(root, path)) ?? {};
    // Some drives don't keep this time.
    return birthtimeMs > 0 && birthtimeMs < since + ahead - tick;
  };
  const older = await filterInTurns(created, isOlder);
  if (older.length === 0) return [];
  const isMovedWithin = await findMovedAway(root);
  const args = ["diff", "--name-only", "-z", "--diff-filter=A", `--find-copies=${ALIKE}`, start, end];
  const { ok, stdout } = await runGit(args, root);
  const added = new Set(names(stdout));
  const movedIn = new Set(older.filter((path) => (!ok || added.has(path)) && !isMovedWithin(path)));
  // A folder that has come as a whole stays whole: an edit may have made a file in it anew.
  const folders = [...new Set([...movedIn].flatMap(foldersAbove))].filter(isOlder);
  const renamed = older.filter((path) => !movedIn.has(path));
  const known = new Set([...(await heldPaths(root, start, folders)), ...renamed].flatMap(foldersAbove));
  const whole = new Set(folders.filter((folder) => !known.has(folder)));
  return created.filter(
    (path) => movedIn.has(path) || foldersAbove(path).some((folder) => whole.has(folder)),
  );
}

/** The files that the work has moved here, also where they have been moved on since. */
export async function movedInByNow(
  root: string,
  all: readonly TurnRecord[],
  present: WorkingTree | null,
): Promise<Set<string>> {
  const places = new Set<string>();
  for (const { movedIn = [], endCommit } of all) {
    for (const path of movedIn) places.add(path);
    const isGone = (path: string) => entryAt(join(root, path)) === undefined;
    if (!endCommit || !present || (await filterInTurns(movedIn, isGone)).length === 0) continue;
    const options = ["--name-status", "-z", "--diff-filter=R", `--find-renames=${ALIKE}`];
    const pieces = names((await runGit(["diff", ...options, endCommit, present.tree], root)).stdout);
    for (let place = 0; place < pieces.length; place += 3) {
      const [from = "", to = ""] = pieces.slice(place + 1);
      if (places.has(from)) places.add(to);
    }
  }
  return places;
}
