import { existsSync } from "node:fs";
import { dirname, isAbsolute, join, resolve, sep } from "node:path";
import { pathInside } from "../files/path-containment.ts";

const MAX_FOLDERS = 64;

/** The nearest folder upwards that holds ".git", or the folder itself when none does. */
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

export interface PathsInRepository {
  repoRoot: string;
  /** The folder from which relative paths are seen. */
  cwd: string;
}

/** Why no rule may speak of a path: it leads out of the repository or to git's own files. */
export function repositoryPathProblem(
  path: string,
  { repoRoot, cwd }: PathsInRepository,
): "outside-repo" | "git-directory" | null {
  // Not joined: a ".." counts from where a link before it leads.
  const inside = pathInside(isAbsolute(path) ? path : `${cwd}${sep}${path}`, repoRoot);
  if (inside === null) return "outside-repo";
  return inside.split(/[\\/]/).some((part) => part.toLowerCase() === ".git") ? "git-directory" : null;
}
