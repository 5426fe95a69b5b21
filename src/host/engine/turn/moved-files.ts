import { readdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { ALIKE } from "../../git/checkpoints/compare-snapshots.ts";
import { heldPaths, names } from "../../git/checkpoints/git-paths.ts";
import { entryAt } from "../../git/checkpoints/standing-files.ts";
import { runGit } from "../../git/command/run-git.ts";
import { filterInTurns } from "../../waiting/in-turns.ts";
import type { MovedFile, TurnWork } from "../state/turns/turn-work.ts";
import { commandsIn } from "./command-text.ts";
import { driveClock, liesOutside, realLocation, repositoryPath } from "./whose-changes.ts";

// A file that the work moves into the project may be the only copy, and the next edit hides that it is older than the
// work. So what a command moves, as far as its text tells, is looked at before and after it runs.

/** Of a moved folder, about so many files are looked at. */
const MAX_FILES = 1000;

/** What a shell command is about to move. */
export function movesIn(text: string, cwd: string): MovedFile[] {
  const moves: MovedFile[] = [];
  for (const { words, folder } of commandsIn(text, cwd)) {
    const verb = words.indexOf("mv");
    const named = words.slice(verb + 1).filter((word) => verb >= 0 && !word.startsWith("-"));
    const places = named.map((word) => resolve(folder, word));
    const to = places.pop();
    if (to === undefined) continue;
    for (const from of places.flatMap(filesNamed)) {
      moves.push({ from, to, born: entryAt(from)?.birthtimeMs ?? 0 });
    }
  }
  return moves;
}

/** The files for which a path with "*" or "?" in its last name stands. */
function filesNamed(path: string): string[] {
  if (!/[*?]/.test(basename(path)) || entryAt(path)) return [path];
  const signs = basename(path).replace(/[^\w*?]/g, "\\$&");
  const pattern = new RegExp(`^${signs.replaceAll("*", ".*").replaceAll("?", ".")}$`, "s");
  try {
    const names = readdirSync(dirname(path)).filter((name) => pattern.test(name) && !name.startsWith("."));
    return names.map((name) => join(dirname(path), name));
  } catch {
    return [];
  }
}

/** The single files that these moves have brought somewhere, in a command that began after `notBefore`. */
export async function movedBy(moves: readonly MovedFile[], notBefore: number): Promise<MovedFile[]> {
  const moved: MovedFile[] = [];
  const pending = moves.filter(({ from }) => !entryAt(from));
  for (const { from, to, born } of pending) {
    if (moved.length >= MAX_FILES) break;
    const there = entryAt(to);
    if (there?.isDirectory()) {
      const inside = join(to, basename(from));
      // Either the folder has got this entry, or it is itself what was moved. Moving only changes a file's last time.
      if ((entryAt(inside)?.ctimeMs ?? 0) >= notBefore) pending.push({ from, to: inside, born });
      else
        for (const name of await readdir(to).catch(() => [])) {
          pending.push({ from: join(from, name), to: join(to, name), born });
        }
      continue;
    }
    // The command may be over before the host learns that it began.
    const isOnlyMoved = there && there.mtimeMs < notBefore && there.ctimeMs >= notBefore;
    const known = born || (isOnlyMoved ? there.birthtimeMs : 0);
    if (known) moved.push({ from, to, born: known });
  }
  return moved;
}

/**
 * The files that the work has moved here from outside of the project, or from where git ignores them. It may have
 * changed them since.
 */
export async function filesMovedIn(
  root: string,
  created: readonly string[],
  { since, steps }: TurnWork,
  [start, end]: readonly [start: string, end: string],
): Promise<string[]> {
  const moved = (await Promise.all(steps.map((step) => step.moved ?? []))).flat();
  if (created.length + moved.length === 0) return [];
  const { ahead, tick } = await driveClock(root);
  // Some drives don't keep this time.
  const isOlder = (born: number) => born > 0 && born < since + ahead - tick;
  const placeOf = (path: string) => repositoryPath(root, realLocation(root, path));
  const sources = steps.flatMap(({ moves = [] }) => moves.map(({ from }) => placeOf(from)));
  // What stands at these places is the project's own: it was there before, or has come from such a place.
  const own = await heldPaths(
    root,
    start,
    [...new Set(sources)].filter((path) => !liesOutside(path)),
  );
  const movedIn = new Set<string>();
  for (const { from, to, born } of moved) {
    const source = placeOf(from);
    const isMovedIn = movedIn.delete(source) || (isOlder(born) && !own.has(source));
    (isMovedIn ? movedIn : own).add(placeOf(to));
  }
  const others = created.filter((path) => !own.has(path) && !movedIn.has(path));
  return [
    ...[...movedIn].filter((path) => !liesOutside(path)),
    ...(await olderAmong(root, others, isOlder, [start, end])),
  ];
}

/** Those of the new files that are older than the work and that the snapshot from before it has under no other name. */
async function olderAmong(
  root: string,
  created: readonly string[],
  isOlder: (born: number) => boolean,
  [start, end]: readonly [start: string, end: string],
): Promise<string[]> {
  const older = await filterInTurns(created, (path) => isOlder(entryAt(join(root, path))?.birthtimeMs ?? 0));
  if (older.length === 0) return [];
  const args = ["diff", "--name-only", "-z", "--diff-filter=A", `--find-copies=${ALIKE}`, start, end];
  const { ok, stdout } = await runGit(args, root);
  const added = new Set(names(stdout));
  return ok ? older.filter((path) => added.has(path)) : older;
}
