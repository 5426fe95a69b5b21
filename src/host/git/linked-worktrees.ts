import { basename, dirname } from "node:path";
import { isDirectory } from "../files/is-directory.ts";
import { repositoryFolders } from "./repository.ts";

const TIMEOUT_MS = 5000;

/** Answers which folders are worktrees added to a repository beside its main checkout. */
type LinkedWorktrees = (folders: readonly string[]) => Promise<string[]>;

/** Asks git once for each folder, however often and by how many it is asked for. */
export function createLinkedWorktrees(): LinkedWorktrees {
  const answers = new Map<string, Promise<boolean>>();
  const probe = (folder: string) => {
    const known = answers.get(folder);
    if (known) return known;
    const answer = isLinkedWorktree(folder).then((isLinked) => {
      // It may come into being later.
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

async function isLinkedWorktree(folder: string): Promise<boolean> {
  const found = await repositoryFolders(folder, TIMEOUT_MS);
  if (!found || found.gitDir === found.commonGitDir) return false;
  // A worktree of a bare repository has no main checkout beside it.
  return basename(found.commonGitDir) === ".git" && isDirectory(dirname(found.commonGitDir));
}
