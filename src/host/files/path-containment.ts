import { isAbsolute, join, normalize, parse, relative, resolve, sep } from "node:path";
import { entryAt } from "./entry-at.ts";
import { linkTarget, MAX_LINKS } from "./link-target.ts";
import { isSilentPlace } from "./silent-drives.ts";

/** Whether a path, taken relative to `folder` when it is not absolute, leads to `folder` or below it. */
export function isInsideProject(candidate: string, folder: string): boolean {
  return pathInside(candidate, folder) !== null;
}

/**
 * Where the path leads, relative to `folder` ("" for the folder itself), or null when it leads outside. Some programs
 * shorten "link/../x" to "x" before they open it: also null when that would be another file.
 */
export function pathInside(candidate: string, folder: string): string | null {
  const target = fromFolder(candidate, folder);
  if (isOnOtherMachine(target, folder)) return null;
  const place = followLinks(target);
  if (place === null || (target.includes("..") && canonicalPath(resolve(target)) !== place)) return null;
  const inside = relative(canonicalPath(folder), place);
  return inside.startsWith("..") || isAbsolute(inside) ? null : inside;
}

/** The file that `pathInside` checks: whoever opens a checked path has to open this one. */
export function fileAt(path: string, folder: string): string {
  const target = fromFolder(path, folder);
  return followLinks(target) ?? target;
}

/**
 * The path as it is written, or the place to which it leads if that is another one, through a link. Null for a path into
 * the folder without one answer, as behind a link to "/proc/self/cwd".
 */
export function placeBehind(path: string, folder: string): string | null {
  const written = resolve(folder, path);
  if (isOnOtherMachine(written, folder)) return path;
  const place = followLinks(fromFolder(path, folder));
  if (place === null || canonicalPath(written) !== place) return isWithin(folder, written) ? null : path;
  return place === resolve(canonicalPath(folder), path) ? path : pathInside(path, folder) || place;
}

/**
 * Whether a path names another machine than the folder's, as Windows allows. Only to look at it there signs the person in
 * with that machine, and the names alone may tell it what stands in the project.
 */
export function isOnOtherMachine(path: string, folder: string): boolean {
  if (sep === "/" || !/^[\\/]{2}/.test(path)) return false;
  return !isWithin(parse(canonicalPath(folder)).root, parse(normalize(path)).root);
}

/**
 * The absolute path as it is written: `join` would resolve ".." before links. So does Windows, where "C:..\a" also leads
 * out of a folder, and "D:a" to another drive.
 */
export function fromFolder(path: string, folder: string): string {
  if (sep === "\\") return resolve(folder, path);
  return isAbsolute(path) ? path : `${folder}${sep}${path}`;
}

/** Whether one absolute path is at or below another, by their names alone: only for paths without links. */
export function isWithin(folder: string, path: string): boolean {
  // A shortcut for plain paths, since this is called for hundreds of files.
  if (path.startsWith(folder) && path[folder.length] === sep && !path.includes(`${sep}..`)) return true;
  const inside = relative(folder, path);
  return inside !== ".." && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

/** Like `isWithin`, but false for the folder itself. */
export const isBelow = (folder: string, path: string) => path !== folder && isWithin(folder, path);

/**
 * The real path, found as the system finds it: links are followed before any ".." after them. Parts that don't exist
 * are kept as written. A link to something that does not exist is followed too, since writing through it creates its
 * target.
 */
export const canonicalPath = (path: string): string => followLinks(path) ?? resolve(path);

/** No system opens a longer path, and following one would take minutes: an agent may name anything as a file. */
const LONGEST_PATH = process.platform === "win32" ? 32_767 : 4096;

/**
 * The same, or null when there is no one answer: the path or its links are longer than the system follows, or it leads
 * through the folder that describes processes, where each finds its own files, or to a drive that doesn't answer.
 */
function followLinks(path: string): string | null {
  let absolute = isAbsolute(path) ? path : `${resolve()}${sep}${path}`;
  if (absolute.length > LONGEST_PATH) return null;
  if (sep === "\\") absolute = normalize(absolute);
  const { root } = parse(absolute);
  const ahead = segmentsOf(absolute.slice(root.length));
  let reached = root;
  let links = 0;
  for (let segment = ahead.pop(); segment !== undefined; segment = ahead.pop()) {
    reached = join(reached, segment);
    if (isSilentPlace(reached)) return null;
    reached = asStored(reached);
    const target = segment === ".." ? null : linkTarget(reached);
    if (target === null) continue;
    links += 1;
    if (links > MAX_LINKS || reached.startsWith("/proc/")) return null;
    const { root: targetRoot } = parse(target);
    reached = targetRoot === "" ? join(reached, "..") : resolve(targetRoot);
    ahead.push(...segmentsOf(target.slice(targetRoot.length)));
  }
  return reached;
}

/**
 * The path with its last name as it stands on the disk. An accent can be part of a letter or a character of its own, as
 * in names from a Mac: people and models don't see the difference, but most systems take the names for two.
 */
export function asStored(path: string): string {
  const name = path.slice(path.lastIndexOf(sep) + 1);
  if (!/[^\u0000-\u007f]/.test(name) || stands(path)) return path;
  const folder = path.slice(0, path.length - name.length);
  const forms = [name.normalize("NFC"), name.normalize("NFD")].filter((form) => form !== name);
  return forms.map((form) => folder + form).find(stands) ?? path;
}

const stands = (path: string) => entryAt(path) !== undefined;

/** Reversed, so that the next segment can be popped off the end. */
function segmentsOf(path: string): string[] {
  return path
    .split(sep === "\\" ? /[\\/]/ : "/")
    .filter((segment) => segment !== "" && segment !== ".")
    .reverse();
}
