import { lstatSync, readlinkSync } from "node:fs";
import { isAbsolute, join, normalize, parse, relative, resolve, sep } from "node:path";

// As many as the system itself follows before it gives up.
const MAX_LINKS = 40;

/** Whether a path, taken relative to `folder` when it is not absolute, leads to `folder` or below it. */
export function isInsideProject(candidate: string, folder: string): boolean {
  return pathInside(candidate, folder) !== null;
}

/** Where the path leads, relative to `folder` ("" for the folder itself), or null when it leads outside. */
export function pathInside(candidate: string, folder: string): string | null {
  const target = isAbsolute(candidate) ? candidate : `${folder}${sep}${candidate}`;
  const inside = relative(canonicalPath(folder), canonicalPath(target));
  return inside.startsWith("..") || isAbsolute(inside) ? null : inside;
}

/** The same of two absolute paths by their names alone: whoever asks knows that no link stands in them. */
export function isWithin(folder: string, path: string): boolean {
  // Lists of hundreds of files ask, and nearly all of them are plain paths below their folder.
  if (path.startsWith(folder) && path[folder.length] === sep && !path.includes(`${sep}..`)) return true;
  const inside = relative(folder, path);
  return inside !== ".." && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

/** The same without the folder itself. */
export const isBelow = (folder: string, path: string) => path !== folder && isWithin(folder, path);

/**
 * The path as the system would walk it, links followed before any ".." behind them. What does not exist is
 * kept as written; a link to something that does not exist is followed all the same, since writing through it
 * creates the file at its target.
 */
export function canonicalPath(path: string): string {
  let absolute = isAbsolute(path) ? path : `${resolve()}${sep}${path}`;
  if (sep === "\\") absolute = normalize(absolute);
  const { root } = parse(absolute);
  const ahead = segmentsOf(absolute.slice(root.length));
  let reached = root;
  let links = 0;
  for (let segment = ahead.pop(); segment !== undefined; segment = ahead.pop()) {
    reached = join(reached, segment);
    const target = segment === ".." ? null : linkTarget(reached);
    if (target === null) continue;
    links += 1;
    if (links > MAX_LINKS) return resolve(path);
    const { root: targetRoot } = parse(target);
    reached = targetRoot === "" ? join(reached, "..") : resolve(targetRoot);
    ahead.push(...segmentsOf(target.slice(targetRoot.length)));
  }
  return reached;
}

/** In reverse, so that the next segment is the last of the list. */
function segmentsOf(path: string): string[] {
  return path
    .split(sep === "\\" ? /[\\/]/ : "/")
    .filter((segment) => segment !== "" && segment !== ".")
    .reverse();
}

function linkTarget(path: string): string | null {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(path) : null;
  } catch {
    return null;
  }
}
