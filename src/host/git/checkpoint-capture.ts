import { randomUUID } from "node:crypto";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { lastKnownFolders, type RepositoryFolders, repositoryFolders } from "./repository.ts";
import { runGit } from "./run-git.ts";
import { CAPTURE_TIMEOUT_MS, failed, type IndexedGit, withWorkingTree } from "./working-tree.ts";

const IDENTITY = ["user.name=vorq", "user.email=checkpoint@vorq.local"];
/** Of the person's wishes for their own commits none is meant here. */
const PLAIN_COMMIT = [
  ...IDENTITY,
  "commit.gpgSign=false",
  "core.logAllRefUpdates=false",
  `core.hooksPath=${devNull}`,
  // It would start another git to tidy up.
  "maintenance.auto=false",
  "gc.auto=0",
].flatMap((rule) => ["-c", rule]);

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
  return withWorkingTree<CapturedCheckpoint>(repository, async (git, leftOut) => {
    const message = `vorq checkpoint ${sessionId} ${label}`;
    const commit = await commitTo(repository, git, checkpointRef(sessionId, label), message);
    if (commit === null) return null;
    return {
      ...{ commit, repoRoot: root },
      ...(leftOut.length > 0 && { leftOut }),
      ...(gitDir !== commonGitDir && { mainGitDir: commonGitDir }),
    };
  });
}

/**
 * Commits the index to a ref and answers the commit. Git commits to where HEAD is, so it gets a folder with a HEAD of its
 * own, as a linked worktree has one: a single process writes the tree, the commit and the ref.
 */
async function commitTo(
  { root, gitDir, commonGitDir }: RepositoryFolders,
  git: IndexedGit,
  ref: string,
  message: string,
): Promise<string | null> {
  const own = join(gitDir, `vorq-checkpoint-${randomUUID()}`);
  try {
    await mkdir(own);
    await writeFile(join(own, "HEAD"), `ref: ${ref}\n`);
    await writeFile(join(own, "commondir"), `${commonGitDir}\n`);
    const where = [`--git-dir=${own}`, `--work-tree=${root}`];
    const options = ["--quiet", "--no-verify", "--allow-empty", "-m", message];
    const committed = await git([...where, ...PLAIN_COMMIT, "commit", ...options]);
    if (!committed.ok) return failed("commit", committed);
    const written = await readFile(join(commonGitDir, ref), "utf8").catch(() => "");
    if (written) return written.trim();
    // Not every repository keeps its refs as files.
    const named = await runGit(["rev-parse", "--verify", ref], root);
    return named.ok ? named.stdout.trim() : failed("rev-parse", named);
  } finally {
    await rm(own, { recursive: true, force: true }).catch(() => {});
  }
}

/**
 * Removes the session's refs; git's own housekeeping then removes the commits. `mainGitDir` is looked at when the
 * folder is gone.
 */
export async function dropCheckpoints(cwd: string, sessionId: string, mainGitDir?: string): Promise<void> {
  const repository = (await repositoryFolders(cwd)) ?? lastKnownFolders(cwd);
  const gitDir = repository?.commonGitDir ?? mainGitDir;
  if (gitDir) await changeRefs(gitDir, sessionId, "delete %(refname)");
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
