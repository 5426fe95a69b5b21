import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { runGit } from "../command/run-git.ts";
import { lastKnownFolders, type RepositoryFolders, repositoryFolders } from "../repository.ts";
import { CAPTURE_TIMEOUT_MS, commitWorkingTree, failed } from "./working-tree.ts";

export interface CapturedCheckpoint {
  commit: string;
  repoRoot: string;
  /** Files that the snapshot does not hold: git can't take them, or they are too large for one at each turn. */
  leftOut?: string[];
  /** The git folder that outlives a linked worktree. */
  mainGitDir?: string;
}

/**
 * Records the whole working tree, ignored files left out, as a commit under a ref of the session. The person's
 * index, branches and files stay as they are. Null when there is no repository or git refused.
 */
export async function captureCheckpoint(
  cwd: string,
  sessionId: string,
  label: string,
): Promise<CapturedCheckpoint | null> {
  const repository = await repositoryFolders(cwd);
  if (!repository) return null;
  const { root, gitDir, commonGitDir } = repository;
  const committed = await commitWorkingTree(repository, `vorq checkpoint ${sessionId} ${label}`);
  if (!committed) return null;
  const { commit, leftOut } = committed;
  if (!(await pointTo(repository, checkpointRef(sessionId, label), commit))) return null;
  return {
    ...{ commit, repoRoot: root },
    ...(leftOut.length > 0 && { leftOut }),
    ...(gitDir !== commonGitDir && { mainGitDir: commonGitDir }),
  };
}

/**
 * Writes the ref as git does: under its lock, so that whoever packs refs at this moment does not lose it. Each turn has
 * two of them, and each start of git holds up the whole host.
 */
async function pointTo(
  { root, commonGitDir }: RepositoryFolders,
  ref: string,
  commit: string,
): Promise<boolean> {
  const file = join(commonGitDir, ref);
  try {
    if (existsSync(join(commonGitDir, "reftable"))) throw new Error("refs are no files here");
    await mkdir(dirname(file), { recursive: true });
    await writeFile(`${file}.lock`, `${commit}\n`, { flag: "wx" });
    await rename(`${file}.lock`, file);
    return true;
  } catch {
    const update = (name: string) => runGit(["update-ref", name, commit], root, CAPTURE_TIMEOUT_MS);
    if ((await update(ref)).ok) return true;
    // A host that was killed has left this name locked for good; any other of the session's keeps the commit as well.
    const updated = await update(`${ref}-${randomUUID()}`);
    if (!updated.ok) failed("update-ref", updated);
    return updated.ok;
  }
}

/**
 * Removes the session's refs; git's own housekeeping then removes the commits. `mainGitDir` is looked at when the
 * folder is gone.
 */
export async function dropCheckpoints(cwd: string, sessionId: string, mainGitDir?: string): Promise<void> {
  const repository = (await repositoryFolders(cwd)) ?? lastKnownFolders(cwd);
  const gitDir = repository?.commonGitDir ?? mainGitDir;
  if (!gitDir) return;
  await changeRefs(gitDir, sessionId, "delete %(refname)");
  // With the locks that a killed host left there.
  await rm(join(gitDir, checkpointRef(sessionId, "")), { recursive: true, force: true });
}

/** Gives a session's refs to the one that takes its place: whoever closes that one removes them. */
export const moveCheckpoints = (cwd: string, from: string, to: string) =>
  handOnCheckpoints(cwd, from, to, "%0adelete %(refname)");

/** Both sessions keep the snapshots. */
export const copyCheckpoints = (cwd: string, from: string, to: string) =>
  handOnCheckpoints(cwd, from, to, "");

async function handOnCheckpoints(cwd: string, from: string, to: string, also: string): Promise<void> {
  const repository = await repositoryFolders(cwd);
  if (!repository) return;
  const target = checkpointRef(to, "%(refname:lstrip=4)");
  await changeRefs(repository.commonGitDir, from, `update ${target} %(objectname)${also}`);
}

/** Carries out a command for each ref of the session; the format is that of `for-each-ref`. */
async function changeRefs(gitDir: string, sessionId: string, format: string): Promise<void> {
  const here = `--git-dir=${gitDir}`;
  const listed = await runGit(
    [here, "for-each-ref", `--format=${format}`, checkpointRef(sessionId, "")],
    gitDir,
  );
  if (!listed.ok || listed.stdout === "") return;
  const input = listed.stdout;
  await runGit([here, "update-ref", "--stdin"], gitDir, CAPTURE_TIMEOUT_MS, {}, { input });
}

function checkpointRef(sessionId: string, label: string): string {
  return `refs/vorq/checkpoint/${sessionId.replace(/[^A-Za-z0-9._-]/g, "-")}/${label}`;
}
