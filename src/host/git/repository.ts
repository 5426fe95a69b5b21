import { realpathSync, statSync } from "node:fs";
import { resolve } from "node:path";
import type { RepoInfo } from "../../shared/git/repo-info.ts";
import type { GitResult } from "./git-result.ts";
import { readGitHubRemoteUrl } from "./remote-url.ts";
import { runGit } from "./run-git.ts";

/** What the workbench shows of a folder's repository, or null when the folder is in none. */
export async function repoInfo(dir: string): Promise<RepoInfo | null> {
  const folders = await repositoryFolders(dir);
  if (!folders) return null;
  const [branch, status, origin] = await Promise.all([
    runGit(["branch", "--show-current"], dir),
    workingStatus(dir),
    runGit(["config", "--get", "remote.origin.url"], dir),
  ]);
  const checkedOut = branch.stdout.trim();
  const remote = origin.ok ? readGitHubRemoteUrl(origin.stdout.trim()) : null;
  return {
    repoRoot: folders.root,
    currentBranch: checkedOut || (await detachedHead(dir)),
    isDetached: checkedOut === "",
    isDirty: status.stdout.trim() !== "",
    isWorktree: realPath(folders.gitDir) !== realPath(folders.commonGitDir),
    ...(remote ? { remote } : {}),
  };
}

/** Without the repository's own filters: git would start them only to see whether a file has changed. */
async function workingStatus(dir: string): Promise<GitResult> {
  const filters = await runGit(
    ["config", "--show-scope", "--name-only", "-z", "--get-regexp", "^filter[.]"],
    dir,
  );
  const environment: Record<string, string> = {};
  const pieces = filters.stdout.split("\0").values();
  let count = 0;
  for (const scope of pieces) {
    const name = pieces.next().value;
    if (!name || (scope !== "local" && scope !== "worktree")) continue;
    environment[`GIT_CONFIG_KEY_${count}`] = name;
    environment[`GIT_CONFIG_VALUE_${count}`] = name.endsWith(".required") ? "false" : "";
    count += 1;
  }
  environment.GIT_CONFIG_COUNT = String(count);
  return runGit(["status", "--porcelain", "--ignore-submodules=dirty"], dir, undefined, environment);
}

export interface RepositoryFolders {
  /** The top folder of the working tree. */
  root: string;
  /** A linked worktree has one of its own. */
  gitDir: string;
  commonGitDir: string;
}

/** All absolute. Far cheaper than `repoInfo` where only the place is of interest. */
export async function repositoryFolders(dir: string, timeoutMs?: number): Promise<RepositoryFolders | null> {
  if (!isDirectory(dir)) return null;
  const found = await runGit(
    ["rev-parse", "--is-inside-work-tree", "--show-toplevel", "--git-dir", "--git-common-dir"],
    dir,
    timeoutMs,
  );
  if (!found.ok) return null;
  const [isInside, root, gitDir, commonGitDir] = found.stdout.split(/\r?\n/);
  // Its settings can claim any other folder, whose files an undo would then take back.
  if (isInside !== "true" || !root || !gitDir || !commonGitDir) return null;
  // Git answers relative to where the folder really is, which a link may hide.
  const here = realPath(dir);
  return { root, gitDir: resolve(here, gitDir), commonGitDir: resolve(here, commonGitDir) };
}

/** Where `origin` is pushed to. */
export async function originPushUrl(dir: string): Promise<string | null> {
  const result = await runGit(["remote", "get-url", "--push", "origin"], dir);
  return result.ok ? result.stdout.trim() || null : null;
}

export function isDirectory(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

async function detachedHead(dir: string): Promise<string> {
  const commit = await runGit(["rev-parse", "--short", "HEAD"], dir);
  return commit.stdout.trim() || "HEAD";
}

function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
