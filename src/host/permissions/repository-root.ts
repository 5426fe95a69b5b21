import { existsSync } from "node:fs";
import { dirname, join, resolve, sep } from "node:path";
import { fromFolder, pathInside } from "../files/path-containment.ts";
import { holdsOwnState, isApartFromOwnState } from "./own-state.ts";

const MAX_FOLDERS = 64;

/** The nearest folder upwards that contains ".git", or the folder itself when there is none. */
export function resolveRepoRoot(cwd: string): string {
  const start = resolve(cwd.trim() === "" ? "." : cwd);
  let folder = start;
  for (let tested = 0; tested < MAX_FOLDERS; tested++) {
    if (isGitCheckout(folder)) return folder;
    if (dirname(folder) === folder) break;
    folder = dirname(folder);
  }
  return start;
}

export function isGitCheckout(folder: string): boolean {
  return existsSync(join(folder, ".git"));
}

/**
 * Whether a path below a folder leads to git's own files, or would make a repository of a folder. Such a folder may have
 * any name, as in projects that keep ".bare" beside their working copies.
 */
export function isGitsOwn(inside: string, folder: string): boolean {
  if (hasGitsName(inside)) return true;
  const names = inside.split(sep).filter(Boolean);
  for (let depth = names.length; depth >= 0; depth--) {
    const path = join(folder, ...names.slice(0, depth));
    if (isGitCheckout(path)) return false;
    const has = (name: string) =>
      name.toLowerCase() === names[depth]?.toLowerCase() || existsSync(join(path, name));
    if (has("HEAD") && (has("commondir") || (has("objects") && has("refs")))) return true;
  }
  return false;
}

/**
 * Windows also accepts a short name, and dots, blanks or a stream's name at the end. Older drives of Macs pass over
 * letters that nobody sees.
 */
const hasGitsName = (path: string) =>
  path
    .replace(/\p{Default_Ignorable_Code_Point}/gu, "")
    .split(/[\\/]/)
    .some((part) => /^(?:\.git|git~\d+)[ .]*(?::|$)/i.test(part));

export interface PathsInRepository {
  repoRoot: string;
  /** The folder for relative paths. */
  cwd: string;
}

/** Why no rule may contain a path: it leads out of the repository or to git's own files. */
export function repositoryPathProblem(
  path: string,
  { repoRoot, cwd }: PathsInRepository,
): "outside-repo" | "git-directory" | null {
  const asked = fromFolder(path, cwd);
  const inside = pathInside(asked, repoRoot);
  if (inside === null || (holdsOwnState(repoRoot) && !isApartFromOwnState(asked))) return "outside-repo";
  return isGitsOwn(inside, repoRoot) ? "git-directory" : null;
}
