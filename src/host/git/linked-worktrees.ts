import { basename, dirname, join } from "node:path";
import { isDirectory } from "../files/is-directory.ts";
import { pathInside } from "../files/path-containment.ts";
import { repositoryFolders } from "./repository.ts";

const TIMEOUT_MS = 5000;

/** Finds the folders that are linked worktrees and not the main checkout of their repository. */
type LinkedWorktrees = (folders: readonly string[]) => Promise<string[]>;

/** Asks git only once for each folder. */
export function createLinkedWorktrees(): LinkedWorktrees {
  const answers = new Map<string, Promise<boolean>>();
  const probe = (folder: string) => {
    const known = answers.get(folder);
    if (known) return known;
    const answer = isLinkedWorktree(folder).then((isLinked) => {
      // The folder may be created later.
      if (!isDirectory(folder)) answers.delete(folder);
      return isLinked;
    });
    answers.set(folder, answer);
    return answer;
  };
  return async (folders) => {
    const asked = [...new Set(folders)].filter((folder) => folder !== "");
    const isLinked = await Promise.all(asked.map(probe));
    return asked.filter((_, index) => isLinked[index]);
  };
}

/**
 * The folder in the main checkout for a linked worktree, or for a folder in it, as git names it. Any folder can claim to
 * be a worktree, so what gives rights or shares data asks `projectOfCopy`.
 */
export async function mainCheckout(worktree: string): Promise<string> {
  const found = await repositoryFolders(worktree, TIMEOUT_MS);
  return found ? sameFolderIn(dirname(found.commonGitDir), worktree, found.root) : worktree;
}

/** A folder of the checkout `root` in another one of that repository, or all of that one if the folder is missing. */
export function sameFolderIn(checkout: string, folder: string, root: string): string {
  const same = join(checkout, pathInside(folder, root) ?? "");
  return isDirectory(same) ? same : checkout;
}

async function isLinkedWorktree(folder: string): Promise<boolean> {
  // Only a main checkout has a folder of this name, so most folders need no call of git.
  if (isDirectory(join(folder, ".git"))) return false;
  const found = await repositoryFolders(folder, TIMEOUT_MS);
  if (!found || found.gitDir === found.commonGitDir) return false;
  // A worktree of a bare repository has no main checkout.
  return basename(found.commonGitDir) === ".git" && isDirectory(dirname(found.commonGitDir));
}
