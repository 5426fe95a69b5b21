import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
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

/** Why no rule may speak of a path: it leads out of the repository or to git's own files. */
export function repositoryPathProblem(
  path: string,
  repoRoot: string,
): "outside-repo" | "git-directory" | null {
  const inside = pathInside(path, repoRoot);
  if (inside === null) return "outside-repo";
  return inside.split(/[\\/]/).some((part) => part.toLowerCase() === ".git") ? "git-directory" : null;
}
