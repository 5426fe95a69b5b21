/*
 * Answers questions about git folders: their linked worktrees with the main checkout of each, and
 * their current branches. The lists are matched by position, not by name.
 */
import { createLinkedWorktrees, mainCheckout } from "../../host/git/linked-worktrees.ts";
import { currentBranch } from "../../host/git/repository.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { asArray, asString, type JsonRecord } from "../../shared/text/json-values.ts";

export function folderRequests() {
  // Created once per table, so successive requests share it.
  const linkedWorktrees = createLinkedWorktrees();
  return {
    "app/git/worktrees": async ({ dirs }: JsonRecord) => {
      const worktrees = await linkedWorktrees(readDirs(dirs));
      // Promise.all keeps the order, so checkouts[i] belongs to worktrees[i]. One rejection fails
      // the whole request.
      return { worktrees, checkouts: await Promise.all(worktrees.map(mainCheckout)) };
    },
    "app/git/branches": async ({ dirs }: JsonRecord) => ({
      branches: await Promise.all(readDirs(dirs).map(currentBranch)),
    }),
  } satisfies Requests;
}

/**
 * Drops entries that aren't strings, so ["/a", 3] gives ["/a"] and later positions shift. No array
 * means no folders.
 */
const readDirs = (dirs: unknown) => (asArray(dirs) ?? []).flatMap((folder) => asString(folder) ?? []);
