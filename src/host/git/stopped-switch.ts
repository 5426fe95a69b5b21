import { lstatSync } from "node:fs";
import { copyFile, rm, rmdir, unlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { detailOf } from "./command/git-failure.ts";
import { runGit } from "./command/run-git.ts";
import { repositoryFolders } from "./repository.ts";

const TIMEOUT_MS = 120_000;

/**
 * Puts back the files that a stopped switch to `branch` has already replaced. Only what looks as on that branch is
 * touched: git may not have begun, and would have refused for the sake of the person's own changes.
 */
export async function takeBackSwitch(dir: string, branch: string): Promise<void> {
  const repository = await repositoryFolders(dir);
  if (!repository) return;
  const { root, gitDir } = repository;
  const ofBranch = join(gitDir, `stopped-switch-${process.pid}`);
  const git = async (args: readonly string[], { index, input }: { index?: string; input?: string } = {}) => {
    const environment = index === undefined ? {} : { GIT_INDEX_FILE: index };
    const run = await runGit(args, root, TIMEOUT_MS, environment, {
      chosen: true,
      ...(input !== undefined && { input }),
    });
    if (!run.ok) throw new Error(detailOf(run));
    return run.stdout.split("\0").slice(0, -1);
  };
  try {
    const tree = `refs/heads/${branch}`;
    const changes = await git(["diff", "--name-status", "--no-renames", "-z", "HEAD", tree]);
    // With the times of the present index, only the files that differ between the branches are read.
    await copyFile(join(gitDir, "index"), ofBranch);
    await git(["read-tree", "-i", "-m", tree], { index: ofBranch });
    const others = new Set(await git(["diff", "--name-only", "--no-renames", "-z"], { index: ofBranch }));
    const [replaced, added]: [string[], string[]] = [[], []];
    for (let place = 0; place < changes.length; place += 2) {
      const [status, path = ""] = changes.slice(place, place + 2);
      const looksAsThere = status !== "D" && !others.has(path);
      if (status === "A") {
        if (looksAsThere) added.push(path);
        continue;
      }
      // Git removes a file before it writes the other one.
      const isGone = lstatSync(join(root, path), { throwIfNoEntry: false }) === undefined;
      if (looksAsThere || isGone) replaced.push(path);
    }
    for (const path of added) await removeWithFolders(root, path);
    const input = replaced.map((path) => `${path}\0`).join("");
    await git(["checkout-index", "--force", "--index", "-z", "--stdin"], { input });
  } finally {
    await rm(ofBranch, { force: true });
  }
}

async function removeWithFolders(root: string, path: string): Promise<void> {
  const succeeds = (removal: Promise<void>) =>
    removal.then(
      () => true,
      () => false,
    );
  // Another repository in this one is an empty folder until it is fetched.
  const isFile = await succeeds(unlink(join(root, path)));
  let folder = isFile ? dirname(path) : path;
  // Stops at a folder in which something is left.
  while (folder !== "." && (await succeeds(rmdir(join(root, folder))))) folder = dirname(folder);
}
