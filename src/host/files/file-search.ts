import type { Dirent } from "node:fs";
import { readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { searchKey } from "../../shared/text/search-key.ts";
import { isInsideProject } from "./path-containment.ts";

export interface FoundFile {
  path: string;
  /** The path below the searched folder, with "/" on every platform. */
  relative: string;
}

export const DEFAULT_FILE_LIMIT = 50;
const MAX_CANDIDATES = 20_000;
const WALK_BUDGET = 8000;
const DIR_BUDGET = 20_000;
/** How many folders are listed at the same time. */
const LISTED_AHEAD = 16;
const WALK_TTL_MS = 15_000;
const WALK_CACHE_SIZE = 8;

const IGNORED_DIRS = new Set([
  "node_modules",
  ".git",
  "out",
  "dist",
  "build",
  ".next",
  ".turbo",
  ".venv",
  "venv",
  "__pycache__",
  "target",
  "vendor",
  "Pods",
  ".gradle",
  ".idea",
]);

/**
 * The files of a folder that match a typed text, best match first. Links are followed; with `within`, only those that
 * stay in that folder.
 */
export async function searchFilesOnDisk(
  root: string,
  query: string,
  limit = DEFAULT_FILE_LIMIT,
  within?: string,
): Promise<FoundFile[]> {
  return rankFiles(await listFiles(root, within), query, limit);
}

interface Walk {
  at: number;
  files: Promise<FoundFile[]>;
}

/** The last lists of files, so that further letters only need scoring. */
const walks = new Map<string, Walk>();

export function listFiles(root: string, within?: string): Promise<FoundFile[]> {
  const known = walks.get(root);
  // The absolute difference, since the clock may have been set back.
  if (known && Math.abs(Date.now() - known.at) < WALK_TTL_MS) return known.files;

  const started: Walk = { at: Date.now(), files: walk(root, within) };
  walks.delete(root);
  walks.set(root, started);
  started.files.then(
    () => {
      started.at = Date.now();
    },
    () => {
      if (walks.get(root) === started) walks.delete(root);
    },
  );
  for (const oldest of walks.keys()) {
    if (walks.size <= WALK_CACHE_SIZE) break;
    walks.delete(oldest);
  }
  return started.files;
}

/** Breadth first, so that a folder too large to be listed whole still shows the files near its top. */
async function walk(root: string, within: string | undefined): Promise<FoundFile[]> {
  const files: FoundFile[] = [];
  const folders = [""];
  // Real paths of visited links, which may lead back to a folder above.
  const linked = new Set([await realpath(root).catch(() => root)]);
  for (let opened = 0; opened < folders.length && opened < DIR_BUDGET; ) {
    const ahead = folders.slice(opened, opened + LISTED_AHEAD);
    const listings = await Promise.all(ahead.map((folder) => listFolder(join(root, folder))));
    opened += ahead.length;
    for (const [index, entries] of listings.entries()) {
      const prefix = ahead[index] ? `${ahead[index]}/` : "";
      for (const entry of entries) {
        if (IGNORED_DIRS.has(entry.name)) continue;
        const relative = prefix + entry.name;
        const path = join(root, relative);
        const kind = entry.isSymbolicLink() ? await linkedKind(path, linked, within) : kindOf(entry);
        if (kind === "folder") folders.push(relative);
        if (kind === "file" && files.push({ path, relative }) === WALK_BUDGET) return files;
      }
    }
  }
  return files;
}

const listFolder = (path: string): Promise<Dirent[]> =>
  readdir(path, { withFileTypes: true }).catch(() => []);

async function linkedKind(path: string, linked: Set<string>, within: string | undefined) {
  try {
    if (within !== undefined && !isInsideProject(path, within)) return null;
    const kind = kindOf(await stat(path));
    if (kind !== "folder") return kind;
    const target = await realpath(path);
    if (linked.has(target)) return null;
    linked.add(target);
    return kind;
  } catch {
    return null;
  }
}

function kindOf(entry: Pick<Dirent, "isDirectory" | "isFile">): "folder" | "file" | null {
  if (entry.isDirectory()) return "folder";
  return entry.isFile() ? "file" : null;
}

export function rankFiles(
  candidates: readonly FoundFile[],
  query: string,
  limit = DEFAULT_FILE_LIMIT,
): FoundFile[] {
  const needle = searchKey(query.trim());
  return candidates
    .slice(0, MAX_CANDIDATES)
    .flatMap((file) => {
      const score = scoreFile(file.relative, needle);
      return score === null ? [] : [{ file, score }];
    })
    .sort((a, b) => b.score - a.score || a.file.relative.length - b.file.relative.length)
    .slice(0, Math.max(1, limit))
    .map(({ file }) => file);
}

/**
 * How well a path fits the key of a typed text, or null when it does not. The start of the file's name counts most,
 * then its inside, then the path, then letters that merely follow one another; short and shallow paths win ties.
 */
function scoreFile(relative: string, needle: string): number | null {
  const haystack = searchKey(relative);
  const nameStart = haystack.lastIndexOf("/") + 1;
  const depth = haystack.split("/").length - 1;
  const shape = -2 * depth - 0.02 * haystack.length;
  if (needle === "") return shape;

  const inName = haystack.indexOf(needle, nameStart) - nameStart;
  if (inName === 0) return 1000 + shape;
  if (inName > 0) return 800 - inName + shape;
  const inPath = haystack.indexOf(needle);
  if (inPath >= 0) return 600 - Math.min(inPath, 200) + shape;
  const gaps = gapsBetween(haystack, needle);
  return gaps === null ? null : 300 - 4 * gaps + shape;
}

function gapsBetween(haystack: string, needle: string): number | null {
  let gaps = 0;
  let next = 0;
  for (const character of needle) {
    const found = haystack.indexOf(character, next);
    if (found < 0) return null;
    if (next > 0 && found > next) gaps++;
    next = found + character.length;
  }
  return gaps;
}
