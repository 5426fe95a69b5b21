import { dirname } from "node:path";
import { foldersAbove } from "../../files/folders-above.ts";

// The first snapshot copies all files that git does not know yet into the repository, and the request waits for it.
// Installed packages, a build's output or a collection of pictures would take minutes, so they are left out: a whole
// folder, which stands in the lists with a "/" at its end, or single large files.

/** New files take at most so much of a snapshot. */
export const MAX_NEW_BYTES = 256 * 1024 * 1024;
/** Storing one more file takes as long as storing so many more bytes. */
const FILE_COST = 4096;
/** Smaller files are not left out one by one. */
export const SMALL_BYTES = 1024 * 1024;
const NEARLY_ALL = 0.9;
/** Of the folders that are left out, at most so many files of at most this size are taken all the same. */
const MAX_SMALLEST = 1000;
const SMALLEST_BYTES = 65_536;

/**
 * The folders and files to leave out, so that the other new files stay within the limit: as few as possible, and no
 * larger than need be. `sizes` has the new files by their paths.
 */
export function tooHeavy(sizes: ReadonlyMap<string, number>, limit: number): string[] {
  let excess = -limit;
  const weights = new Map<string, number>();
  const inFolders = new Map<string, number>();
  const add = (sums: Map<string, number>, place: string, weight: number) =>
    sums.set(place, (sums.get(place) ?? 0) + weight);
  for (const [path, size] of sizes) {
    excess += size + FILE_COST;
    add(inFolders, dirname(path), size + FILE_COST);
    if (size >= SMALL_BYTES) add(weights, path, size + FILE_COST);
  }
  if (excess <= 0) return [];
  for (const [folder, weight] of inFolders) {
    for (let place = folder; place !== "."; place = dirname(place)) add(weights, `${place}/`, weight);
  }
  const weightOf = (place: string) => weights.get(place) ?? 0;
  const heaviestIn = new Map<string, string>();
  for (const [place, weight] of weights) {
    const folder = `${dirname(place)}/`;
    if (weight > weightOf(heaviestIn.get(folder) ?? "")) heaviestIn.set(folder, place);
  }
  const leftOut: string[] = [];
  const top = [...weights].filter(([place]) => dirname(place) === ".");
  for (const [place] of top.sort(([, one], [, other]) => other - one)) {
    if (excess <= 0) break;
    let found = place;
    // A part of it may be enough, or be nearly all of it.
    const isEnough = (part: string) => weightOf(part) >= Math.min(excess, weightOf(found) * NEARLY_ALL);
    for (let part = place; isEnough(part); part = heaviestIn.get(part) ?? "") found = part;
    leftOut.push(found);
    excess -= weightOf(found);
  }
  return leftOut;
}

/** The smallest files in what is left out: they are the likeliest to have been written by hand. */
export const smallestIn = (leftOut: ReadonlySet<string>, sizes: ReadonlyMap<string, number>): string[] =>
  [...sizes]
    .filter(([path, size]) => size <= SMALLEST_BYTES && !isFolderName(path) && isLeftOut(path, leftOut))
    .sort(([, one], [, other]) => one - other)
    .slice(0, MAX_SMALLEST)
    .map(([path]) => path);

/** How many bytes snapshots have copied of each file. */
export interface Copied {
  since: number;
  bytes: ReadonlyMap<string, number>;
}

/** What was copied longer ago no longer counts: the file may be a document that was often saved. */
const COUNTED_MS = 60 * 60 * 1000;

/** The same object while it counts, else a new one. */
export const stillCounted = (copied?: Copied): Copied =>
  copied && Math.abs(Date.now() - copied.since) < COUNTED_MS
    ? copied
    : { since: Date.now(), bytes: new Map() };

/**
 * The files of which snapshots have copied too much: a training run or a database writes them again between any two.
 */
export function copiedTooOften(copied: Copied): string[] {
  let excess = [...copied.bytes.values()].reduce((sum, bytes) => sum + bytes, -MAX_NEW_BYTES);
  const most = [...copied.bytes].sort(([, one], [, other]) => other - one);
  const end = most.findIndex(([, bytes]) => {
    const isEnough = excess <= 0;
    excess -= bytes;
    return isEnough;
  });
  return most.slice(0, end < 0 ? most.length : end).map(([path]) => path);
}

export const isFolderName = (place: string) => place.endsWith("/");

/** Whether the file, or a folder above it, is one of those that are left out. */
export const isLeftOut = (path: string, leftOut: ReadonlySet<string>) =>
  leftOut.size > 0 && (leftOut.has(path) || foldersAbove(path).some((folder) => leftOut.has(`${folder}/`)));

/** Makes `git ls-files` pass over new files in the folders. */
export const passingOver = (leftOut: Iterable<string>) =>
  [...leftOut].filter(isFolderName).map((folder) => `--exclude=/${folder.replace(/[\\*?[]/g, "\\$&")}`);
