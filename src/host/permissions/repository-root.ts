import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { fromFolder, isGitsOwn, pathInside } from "../files/path-containment.ts";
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
  return isGitsOwn(inside) ? "git-directory" : null;
}
