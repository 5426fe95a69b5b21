import { join } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { names } from "../../git/checkpoints/git-paths.ts";
import { runGit } from "../../git/command/run-git.ts";
import { filterInTurns } from "../../waiting/in-turns.ts";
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
  const older = await filterInTurns(created, (path) => {
    const { birthtimeMs = 0 } = entryAt(join(root, path)) ?? {};
    // Some drives don't keep this time.
    return birthtimeMs > 0 && birthtimeMs < since + ahead - tick;
  });
  if (older.length === 0) return [];
  const args = ["diff", "--name-only", "-z", "--diff-filter=A", `--find-copies=${ALIKE}`, start, end];
  const { ok, stdout } = await runGit(args, root);
  const added = new Set(names(stdout));
  return ok ? older.filter((path) => added.has(path)) : older;
}
