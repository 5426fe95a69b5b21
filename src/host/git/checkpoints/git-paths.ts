import { join, relative, resolve, sep } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { isBelow } from "../../files/path-containment.ts";
import { filterInTurns, mapInTurns } from "../../waiting/in-turns.ts";
import { runGit } from "../command/run-git.ts";
import { liesBehindLink } from "./standing-files.ts";

// What git is asked about many paths of a repository. They are relative to it, with "/" between their parts.

// Characters of paths in one command, well below what any system takes.
const ARGUMENT_BUDGET = 6000;

/**
 * The paths relative to the repository, each once, without those that lead out of it by their names. A link that has
 * taken a folder's place may lead anywhere: an undo replaces it, and never writes through it.
 */
export async function repoPaths(root: string, candidates: readonly string[]): Promise<string[]> {
  const found = await mapInTurns(candidates, (candidate) => {
    if (candidate.trim() === "") return [];
    const place = resolve(root, candidate);
    return isBelow(root, place) ? [relative(root, place).split(sep).join("/")] : [];
  });
  return [...new Set(found.flat())];
}

/** The paths that are in the commit, and those for which git can't tell. */
export function heldPaths(root: string, commit: string, paths: readonly string[]): Promise<Set<string>> {
  return eachBatch(paths, async (batch) => {
    const args = ["--literal-pathspecs", "ls-tree", "-r", "--name-only", "-z", commit, "--", ...batch];
    const result = await runGit(args, root);
    return result.ok ? names(result.stdout) : batch;
  });
}

/**
 * The paths that git ignores by its rules, even if somebody has added them all the same, and those for which it can't
 * tell.
 */
export async function ignoredPaths(
  root: string,
  paths: readonly string[],
  environment: Readonly<Record<string, string>> = {},
): Promise<Set<string>> {
  const ask = async (some: readonly string[]): Promise<readonly string[]> => {
    if (some.length === 0) return [];
    // This command has no option for literal paths; "./" keeps a leading ":" from having a meaning.
    const input = some.map((path) => `./${path}`);
    const result = await runGit(["check-ignore", "--no-index", "--stdin", "-z"], root, {
      environment,
      input,
    });
    // The exit status is 1 when nothing is ignored, so success is judged by the output. Warnings mean nothing: about a
    // file of settings that can't be read, for instance, or the system's about a missing library.
    const isRefused = /^fatal: /m.test(result.stderr);
    const answered = !result.spawnError && !result.timedOut && !result.overflowed && !isRefused;
    if (answered) return names(result.stdout).map((name) => name.slice("./".length));
    if (some.length === 1 || result.spawnError || result.timedOut) return some;
    // Git refuses them all for one bad path, such as one in a submodule: try both halves.
    const half = Math.ceil(some.length / 2);
    return [...(await ask(some.slice(0, half))), ...(await ask(some.slice(half)))];
  };
  // Git can't judge paths that lead through a link, so these are left out: the link has replaced a folder in which
  // they were.
  return new Set(await ask(await filterInTurns(paths, (path) => !liesBehindLink(root, path))));
}

/**
 * Whether the path is in a submodule or another clone inside this repository, whose files are not in the snapshots.
 */
export function liesInOtherRepository(root: string, path: string): boolean {
  return foldersAbove(path).some((parent) => entryAt(join(root, parent, ".git")) !== undefined);
}

/** All that git answers for the paths, when there may be too many for one command. */
export async function eachBatch(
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

/** The parts of an output in which a NUL character ends each. */
export const names = (output: string) => output.split("\0").filter((name) => name !== "");
