import { spawn } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { copyFile, rm, rmdir, unlink } from "node:fs/promises";
import { devNull } from "node:os";
import { dirname, join } from "node:path";
import { entryAt } from "../files/entry-at.ts";
import { detailOf } from "./command/git-failure.ts";
import { quietGit, runGit, TIMEOUT_MS } from "./command/run-git.ts";
import { currentBranch, repositoryFolders } from "./repository.ts";
import { releaseLocks } from "./selective-commit/leftovers.ts";

const UNDO_TIMEOUT_MS = 120_000;

/**
 * Puts back the files that a stopped switch to `branch` has already replaced. Only what has changed since the switch
 * `began`, and is as on that branch, is touched: everything else is the person's own, and git may not even have begun.
 */
export async function takeBackSwitch(dir: string, branch: string, began: number): Promise<void> {
  const repository = await repositoryFolders(dir);
  if (!repository) return;
  const { root, gitDir } = repository;
  // With a name that an unpacked project can't have taken for a link, which would be written through.
  const ofBranch = join(gitDir, `stopped-switch-${randomUUID()}`);
  const git = async (
    args: readonly string[],
    { index, input }: { index?: string; input?: readonly string[] } = {},
  ) => {
    const run = await runGit(args, root, {
      ...{ timeoutMs: UNDO_TIMEOUT_MS, chosen: true },
      ...(index !== undefined && { environment: { GIT_INDEX_FILE: index } }),
      ...(input !== undefined && { input }),
    });
    if (!run.ok) throw new Error(detailOf(run));
    return run.stdout.split("\0").slice(0, -1);
  };
  if ((await currentBranch(dir)) === branch) {
    // Git had done its part, and the person has stopped the repository's hook.
    await git(["-c", `core.hooksPath=${devNull}`, "checkout", "--no-overwrite-ignore", "-"]);
    return;
  }
  const compare = (...args: string[]) => ["diff", "--no-renames", "-z", ...args];
  // A git that was killed, as always on Windows, leaves its locks, and no other could work here.
  await releaseLocks([join(gitDir, "index.lock"), join(gitDir, "HEAD.lock")], began);
  try {
    const tree = `refs/heads/${branch}`;
    const changes = (await git(compare("--name-status", "HEAD", tree))).flatMap((status, place, all) =>
      place % 2 === 0 ? { status, path: all[place + 1] ?? "" } : [],
    );
    if (changes.length === 0) return;
    const otherInIndex = new Set(await git(compare("--name-only", "--cached", tree)));
    if (hasChanged(gitDir, "index", began) && !changes.some(({ path }) => otherInIndex.has(path))) {
      // Git had written everything, and only HEAD was left to move.
      await git(["read-tree", "-m", "-u", tree, "HEAD"]);
      return;
    }
    // With the times of the present index, only the files that differ between the branches are read.
    await copyFile(join(gitDir, "index"), ofBranch);
    await git(["read-tree", "-i", "-m", tree], { index: ofBranch });
    const others = new Set(await git(compare("--name-only"), { index: ofBranch }));
    const replaced: string[] = [];
    for (const { status, path } of changes) {
      if (status === "D" || !hasChanged(root, path, began)) continue;
      if (others.has(path) && !(await isBegun(root, path, tree))) continue;
      if (status === "A") await removeWithFolders(root, path);
      else replaced.push(path);
    }
    // Git removes a file before it writes the other one. A folder may have stood in the place of a file until now.
    const gone = changes.filter(
      ({ status, path }) => status !== "A" && !statusOf(root, path) && hasChanged(root, path, began),
    );
    const input = [...replaced, ...gone.map(({ path }) => path)];
    await git(["checkout-index", "--force", "--index", "-z", "--stdin"], { input });
  } finally {
    await rm(ofBranch, { force: true });
  }
}

const statusOf = (root: string, path: string) => entryAt(join(root, path));

/** Whether a file has changed since then; for one that is gone, the folder in which it or its own folder was. */
function hasChanged(root: string, path: string, since: number): boolean {
  const status = statusOf(root, path);
  if (status) return status.ctimeMs >= since;
  return path !== "." && hasChanged(root, dirname(path), since);
}

/** Whether git was stopped while it wrote this file, so that only its beginning is there. */
async function isBegun(root: string, path: string, tree: string): Promise<boolean> {
  const status = statusOf(root, path);
  if (!status?.isFile()) return false;
  const { program, args, env } = quietGit(["cat-file", "--filters", `${tree}:${path}`]);
  const whole = spawn(program, args, {
    ...{ cwd: root, env, timeout: TIMEOUT_MS, windowsHide: true },
    stdio: ["ignore", "pipe", "ignore"],
  }).on("error", () => {});
  const [there, here] = [createHash("sha256"), createHash("sha256")];
  let left = status.size;
  for await (const chunk of whole.stdout) {
    there.update(chunk.subarray(0, left));
    left -= Math.min(left, chunk.length);
    if (left === 0) break;
  }
  for await (const chunk of createReadStream(join(root, path))) here.update(chunk);
  return left === 0 && there.digest("hex") === here.digest("hex");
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
