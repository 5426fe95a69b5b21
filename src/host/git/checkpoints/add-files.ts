import type { GitResult } from "../command/git-result.ts";
import { isFolderName } from "./new-files.ts";
import type { IndexedGit } from "./own-bytes.ts";

/** The second is said of a file whose text changes while git reads it. */
const RESTLESS =
  /^fatal: (?:unable to stat '.+': No such file or directory$|confused by unstable object source data)/m;
const MOST_TRIES = 5;

/**
 * Servers, databases and bundlers have files that are gone, or written anew, before git has read them. It gives up then, or
 * dies if the file gets shorter, so it has to try again.
 */
export const persistent =
  (git: IndexedGit): IndexedGit =>
  async (...call) => {
    for (let tries = 1; ; tries++) {
      const result = await git(...call);
      if (tries === MOST_TRIES || !(result.died || RESTLESS.test(result.stderr))) return result;
    }
  };

/** Adds the whole working tree to the index, except what is left out. */
export async function addAll(git: IndexedGit, leftOut: ReadonlySet<string>): Promise<GitResult> {
  const files = [...leftOut].filter((place) => !isFolderName(place));
  // Files that git knows are taken from the folders too.
  const known = files.length < leftOut.size ? await addSome(git, "-u", files) : undefined;
  return known && !known.ok ? known : addSome(git, "-A", [...leftOut]);
}

async function addSome(git: IndexedGit, which: "-u" | "-A", leftOut: readonly string[]): Promise<GitResult> {
  const add = (...options: string[]) => {
    const args = ["add", which, ...options];
    if (leftOut.length === 0) return git(args);
    const input = [".", ...leftOut.map((path) => `:(top,exclude,literal)${path}`)].join("\0");
    return git([...args, "--pathspec-from-file=-", "--pathspec-file-nul"], { input });
  };
  const added = await add();
  // Files outside of a sparse checkout have to be added too. Older versions of git do so anyway and don't know the
  // option.
  if (!added.ok && added.stderr.includes("sparse-checkout")) return add("--sparse");
  // Git stops at the first file that it can't open, or repository inside this one that has no commit, and then names them
  // all.
  const stopped = / commit checked out|^error: open\(/m;
  return !added.ok && stopped.test(added.stderr) ? add("--ignore-errors") : added;
}

/**
 * The files for which git gave up: unreadable ones, those whose filter or encoding fails, and repositories inside this
 * one that have no commit yet.
 */
export function refusedFiles({ ok, stderr }: GitResult, known: ReadonlySet<string>): string[] {
  if (ok) return [];
  const refused = [
    ...stderr.matchAll(/^error: unable to index file '(.+)'$/gm),
    ...stderr.matchAll(/^error: '(.+\/)' does not have a commit checked out$/gm),
    ...stderr.matchAll(/^fatal: (.+): clean filter '.*' failed$/gm),
    ...stderr.matchAll(/^fatal: (?:failed to encode|encoding|BOM is \w+ in) '(.+)' (?:from|if) /gm),
  ];
  return refused.flatMap(([, path]) => (path && !known.has(path) ? [path] : []));
}
