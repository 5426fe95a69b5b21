import { readdirSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { isSilent } from "../../files/silent-drives.ts";
import { ALIKE } from "../../git/checkpoints/compare-snapshots.ts";
import { heldPaths, names } from "../../git/checkpoints/git-paths.ts";
import { runGit } from "../../git/command/run-git.ts";
import { filterInTurns, inTurns } from "../../waiting/in-turns.ts";
import type { Move, MovedFile, TurnWork } from "../state/turns/turn-work.ts";
import { commandsIn } from "./command-text.ts";
import { driveClock, liesOutside, ranAt, realLocation, repositoryPath } from "./whose-changes.ts";

// A file that the work moves into the project may be the only copy, and the next edit hides that it is older than the
// work. So what a command moves, as far as its text tells, is looked at before and after it runs. A copy is the same once
// the work has deleted what it was made from.

/** While the host looks at the files that a command is about to move, it does nothing else: so many. */
const MAX_SEEN = 1000;
/** Of the files that one command has moved, so many are looked at afterwards. */
const MAX_FILES = 20_000;

/** What a shell command is about to move or copy. */
export function movesIn(text: string, cwd: string): Move[] {
  const moves: Move[] = [];
  let left = MAX_SEEN;
  for (const { words, folder } of commandsIn(text, cwd)) {
    const verb = words.findIndex((word) => word === "mv" || word === "cp");
    const named = words.slice(verb + 1).filter((word) => verb >= 0 && !word.startsWith("-"));
    const places = named.map((word) => resolve(folder, word));
    // This process would stand still with a network drive that doesn't answer.
    const to = places.some(isSilent) ? undefined : places.pop();
    if (to === undefined) continue;
    for (const from of places.flatMap(filesNamed)) {
      const entry = entryAt(from);
      const files = new Map<string, number>();
      for (const path of entry ? filesBelow(from) : []) {
        if (left-- <= 0) break;
        files.set(path, entryAt(path)?.birthtimeMs ?? 0);
      }
      moves.push({ from, to, born: entry?.birthtimeMs ?? 0, ...(entry && left >= 0 && { files }) });
    }
  }
  return moves;
}

/** The file at this place, or all in this folder, those in inner folders last. */
function* filesBelow(place: string): Generator<string> {
  const pending = [place];
  for (const path of pending) {
    if (!entryAt(path)?.isDirectory()) yield path;
    else for (const name of namesIn(path)) if (name !== ".git") pending.push(join(path, name));
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** The files for which a path with "*" or "?" in its last name stands. */
function filesNamed(path: string): string[] {
  if (!/[*?]/.test(basename(path)) || entryAt(path)) return [path];
  const parts = basename(path)
    .split(/\*+/)
    .map((part) => part.replace(/[^\w?]/g, "\\$&").replaceAll("?", "."));
  const last = parts.length > 1 ? `.*${parts.pop()}` : "";
  // Each part counts where it is found first: trying all places would take hours for some names.
  const found = parts.map((part, place) => (place === 0 ? part : `(?=(.*?${part}))\\${place}`));
  const pattern = new RegExp(`^${found.join("")}${last}$`, "s");
  const names = namesIn(dirname(path)).filter((name) => pattern.test(name) && !name.startsWith("."));
  return names.slice(0, MAX_SEEN).map((name) => join(dirname(path), name));
}

/** The single files that these moves have brought somewhere, in a command that began after `notBefore`. */
export async function movedBy(moves: readonly Move[], notBefore: number): Promise<MovedFile[]> {
  const moved: MovedFile[] = [];
  const takeTurns = inTurns();
  const sources = new Set(moves.map(({ from }) => from));
  for (const { from, to, born, files } of moves) {
    const inside = join(to, basename(from));
    // Either the folder has got this entry, which may have been moved on, or it is itself what was moved. Moving only
    // changes a file's last time.
    const isInside = sources.has(inside) || (entryAt(inside)?.ctimeMs ?? 0) >= notBefore;
    const place = isInside ? inside : to;
    const most = moved.length + (born > 0 ? MAX_FILES : MAX_SEEN);
    for (const path of files?.keys() ?? filesBelow(place)) {
      if (moved.length >= most) break;
      await takeTurns();
      const inner = relative(files ? from : place, path);
      const [source, target] = [join(from, inner), join(place, inner)];
      const [isCopy, there] = [entryAt(source) !== undefined, entryAt(target)];
      // The command may be over before the host learns that it began.
      const isOnlyMoved = there && there.mtimeMs < notBefore && there.ctimeMs >= notBefore;
      const madeAt = files?.get(path) || born || (isOnlyMoved ? there.birthtimeMs : 0);
      moved.push({ from: source, to: target, born: madeAt, isCopy });
    }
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
  const all = (await Promise.all(steps.map((step) => step.moved ?? []))).flat();
  const moved = all.filter(({ from, isCopy }) => !isCopy || !entryAt(from));
  if (created.length + moved.length === 0) return [];
  const { ahead, tick } = await driveClock(root);
  // Some drives don't keep this time.
  const isOlder = (born: number) => born > 0 && born < since + ahead - tick;
  const isOthers = (born: number) =>
    isOlder(born) || (born > 0 && !steps.some(ranAt(Math.floor(born - ahead), tick)));
  const placeOf = (path: string) => repositoryPath(root, realLocation(root, path));
  const sources = steps.flatMap(({ moves = [] }) =>
    moved.length > 0 ? moves.map(({ from }) => placeOf(from)) : [],
  );
  // What stands at these places is the project's own: it was there before, or has come from such a place.
  const own = await heldPaths(
    root,
    start,
    [...new Set(sources)].filter((path) => path !== "" && !liesOutside(path)),
  );
  const movedIn = new Set<string>();
  const takeTurns = inTurns();
  for (const { from, to, born } of moved) {
    await takeTurns();
    const source = placeOf(from);
    if (movedIn.delete(source) || (isOthers(born) && !own.has(source))) movedIn.add(placeOf(to));
    else if (born > 0 || own.has(source)) own.add(placeOf(to));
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
