import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { projectText } from "../../files/bounded-read.ts";
import { runGit } from "../command/run-git.ts";
import {
  lastKnownFolders,
  type RepositoryFolders,
  repositoryFolders,
  repositoryOfSession,
} from "../repository.ts";
import { commitsEnded } from "../selective-commit/leftovers.ts";
import { makeSharedFolder } from "./shared-folder.ts";
import {
  CAPTURE_TIMEOUT_MS,
  commitWorkingTree,
  failed,
  isKeptOutdated,
  type Purpose,
  type WorkingTree,
} from "./working-tree.ts";

export interface CapturedCheckpoint extends Pick<WorkingTree, "changed"> {
  commit: string;
  repoRoot: string;
  /** Files that are not in a snapshot of an earlier version; since then the snapshot itself names them. */
  leftOut?: string[];
  /** The main repository's git folder, which remains when a linked worktree is deleted. */
  mainGitDir?: string;
}

/**
 * Does most of the work of the next snapshot, when somebody has committed since the last one: the next only has to find
 * what changes from now on. False when no snapshot can be taken.
 */
export async function prepareCheckpoint(cwd: string): Promise<boolean> {
  const repository = await repositoryFolders(cwd);
  if (!repository || !(await isKeptOutdated(repository))) return true;
  return (await commitWorkingTree(repository, "vorq checkpoint ahead", "before work")) !== null;
}

/**
 * Stores the whole working tree without ignored files as a commit, under a ref of the session. The person's index,
 * branches and files stay as they are. Null when there is no repository or git refused.
 */
export async function captureCheckpoint(
  cwd: string,
  sessionId: string,
  label: string,
  purpose: Purpose = "before work",
): Promise<CapturedCheckpoint | null> {
  const repository = await repositoryOfSession(cwd);
  if (!repository) return null;
  const { root, gitDir, commonGitDir } = repository;
  await commitsEnded(gitDir);
  const committed = await commitWorkingTree(repository, `vorq checkpoint ${sessionId} ${label}`, purpose);
  if (!committed) return null;
  const { commit, changed } = committed;
  if (!(await pointTo(repository, checkpointRef(sessionId, label), commit))) return null;
  return {
    ...{ commit, repoRoot: root },
    ...(changed && { changed }),
    ...(gitDir !== commonGitDir && { mainGitDir: commonGitDir }),
  };
}

/**
 * Writes the ref as git does, under its lock, so that it is not lost when refs are packed at the same moment. Git
 * itself is not started, since each turn has two refs and each start holds up the whole host.
 */
async function pointTo(
  { root, commonGitDir }: RepositoryFolders,
  ref: string,
  commit: string,
): Promise<boolean> {
  const file = join(commonGitDir, ref);
  try {
    if (areRefsNoFiles(commonGitDir)) throw new Error("refs are no files here");
    await makeSharedFolder(dirname(file));
    await writeFile(`${file}.lock`, `${commit}\n`, { flag: "wx", flush: true });
    await rename(`${file}.lock`, file);
    return true;
  } catch {
    const update = (name: string) =>
      runGit(["update-ref", name, commit], root, { timeoutMs: CAPTURE_TIMEOUT_MS });
    if ((await update(ref)).ok) return true;
    // A killed host has left this ref locked for good. Any other ref of the session keeps the commit as well.
    const updated = await update(`${ref}-${randomUUID()}`);
    if (!updated.ok) failed("update-ref", updated);
    return updated.ok;
  }
}

/**
 * Removes the session's refs, so that git's own clean-up removes the commits. `mainGitDir` is used when the folder is
 * gone.
 */
export async function dropCheckpoints(cwd: string, sessionId: string, mainGitDir?: string): Promise<void> {
  const repository = (await repositoryFolders(cwd)) ?? lastKnownFolders(cwd);
  const gitDir = repository?.commonGitDir ?? mainGitDir;
  if (!gitDir) return;
  const refs = checkpointRef(sessionId, "");
  // Also removes locks left by a killed host.
  for (const place of [refs, join("logs", refs)]) {
    await rm(join(gitDir, place), { recursive: true, force: true });
  }
  // Most refs were only files. Git is needed for those that it keeps with all others.
  const packed = projectText(join(gitDir, "packed-refs"));
  if (packed === undefined || packed.includes(refs) || areRefsNoFiles(gitDir))
    await changeRefs(gitDir, sessionId, "delete %(refname)");
}

export const areRefsNoFiles = (gitDir: string) => existsSync(join(gitDir, "reftable"));

/** Moves a session's refs to the session that replaces it, so that they are removed when that one is closed. */
export const moveCheckpoints = (cwd: string, from: string, to: string) =>
  handOnCheckpoints(cwd, from, to, "%0adelete %(refname)");

/** Copies the refs, so that the snapshots last as long as either session. */
export const copyCheckpoints = (cwd: string, from: string, to: string) =>
  handOnCheckpoints(cwd, from, to, "");

async function handOnCheckpoints(cwd: string, from: string, to: string, also: string): Promise<void> {
  const repository = await repositoryFolders(cwd);
  if (!repository) return;
  const target = checkpointRef(to, "%(refname:lstrip=4)");
  await changeRefs(repository.commonGitDir, from, `update ${target} %(objectname)${also}`);
}

/** Runs a command of `update-ref` for each ref of the session; `format` is that of `for-each-ref`. */
async function changeRefs(gitDir: string, sessionId: string, format: string): Promise<void> {
  const here = `--git-dir=${gitDir}`;
  const listed = await runGit(
    [here, "for-each-ref", `--format=${format}`, checkpointRef(sessionId, "")],
    gitDir,
  );
  if (!listed.ok || listed.stdout === "") return;
  const input = listed.stdout;
  await runGit([here, "update-ref", "--stdin"], gitDir, { timeoutMs: CAPTURE_TIMEOUT_MS, input });
}

function checkpointRef(sessionId: string, label: string): string {
  return `refs/vorq/checkpoint/${sessionId.replace(/[^A-Za-z0-9._-]/g, "-")}/${label}`;
}
