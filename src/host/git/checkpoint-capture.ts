import { randomUUID } from "node:crypto";
import { constants, copyFile, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { log } from "../diagnostics/log.ts";
import type { GitResult } from "./git-result.ts";
import { type RepositoryFolders, repositoryFolders } from "./repository.ts";
import { runGit } from "./run-git.ts";

export const CAPTURE_TIMEOUT_MS = 30_000;

const IDENTITY = {
  GIT_AUTHOR_NAME: "vorq",
  GIT_AUTHOR_EMAIL: "checkpoint@vorq.local",
  GIT_COMMITTER_NAME: "vorq",
  GIT_COMMITTER_EMAIL: "checkpoint@vorq.local",
};

export interface CapturedCheckpoint {
  commit: string;
  repoRoot: string;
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
  const { root } = repository;
  const tree = await writeWorkingTree(repository);
  if (tree === null) return null;
  const message = `vorq checkpoint ${sessionId} ${label}`;
  const committed = await runGit(["commit-tree", tree, "-m", message], root, CAPTURE_TIMEOUT_MS, IDENTITY);
  const commit = committed.stdout.trim();
  if (!committed.ok || commit === "") return failed("commit-tree", committed);
  const ref = checkpointRef(sessionId, label);
  const kept = await runGit(["update-ref", ref, commit], root, CAPTURE_TIMEOUT_MS);
  return kept.ok ? { commit, repoRoot: root } : failed("update-ref", kept);
}

/** Removes the session's refs; git's own housekeeping then removes the commits. */
export async function dropCheckpoints(cwd: string, sessionId: string): Promise<void> {
  const repository = await repositoryFolders(cwd);
  if (!repository) return;
  const { root } = repository;
  const listed = await runGit(
    ["for-each-ref", "--format=delete %(refname)", checkpointRef(sessionId, "")],
    root,
  );
  if (!listed.ok || listed.stdout === "") return;
  await runGit(["update-ref", "--stdin"], root, CAPTURE_TIMEOUT_MS, {}, { input: listed.stdout });
}

/** Gives a session's refs to the one that takes its place: whoever closes that one removes them. */
export async function moveCheckpoints(cwd: string, from: string, to: string): Promise<void> {
  const repository = await repositoryFolders(cwd);
  if (!repository) return;
  const { root } = repository;
  const target = checkpointRef(to, "%(refname:lstrip=4)");
  const format = `update ${target} %(objectname)%0adelete %(refname)`;
  const listed = await runGit(["for-each-ref", `--format=${format}`, checkpointRef(from, "")], root);
  if (!listed.ok || listed.stdout === "") return;
  await runGit(["update-ref", "--stdin"], root, CAPTURE_TIMEOUT_MS, {}, { input: listed.stdout });
}

/** The tree object of all files that git does not ignore, or null after a logged failure. */
export async function writeWorkingTree({ root, gitDir }: RepositoryFolders): Promise<string | null> {
  const index = join(gitDir, `vorq-checkpoint-${randomUUID()}.index`);
  try {
    await copyIndex(join(gitDir, "index"), index);
    const environment = { GIT_INDEX_FILE: index };
    const add = (...options: string[]) =>
      // The person's wish to be warned of line endings is about their own commits.
      runGit(["-c", "core.safecrlf=false", "add", "-A", ...options], root, CAPTURE_TIMEOUT_MS, environment);
    let added = await add();
    // Files beside a sparse checkout count too. An older git takes them as they are and doesn't know the option.
    if (!added.ok && added.stderr.includes("sparse-checkout")) added = await add("--sparse");
    if (!added.ok && isOnlyUnborn(added.stderr)) {
      // git leaves such a repository out; the rest of the project is not to go without a way back.
      added = await add("--ignore-errors");
      added.ok ||= isOnlyUnborn(added.stderr);
    }
    if (!added.ok) return failed("add", added);
    const written = await runGit(["write-tree"], root, CAPTURE_TIMEOUT_MS, environment);
    const tree = written.stdout.trim();
    return written.ok && tree !== "" ? tree : failed("write-tree", written);
  } finally {
    await rm(index, { force: true }).catch(() => {});
    // Left behind by a git that was stopped.
    await rm(`${index}.lock`, { force: true }).catch(() => {});
  }
}

/** Whether all that git minds is a repository inside this one that has no commit yet. */
function isOnlyUnborn(stderr: string): boolean {
  const errors = stderr.split("\n").filter((line) => /^(error|fatal):/.test(line));
  return (
    errors.length > 0 &&
    errors.every((line) => /does not have a commit checked out|adding files failed/.test(line))
  );
}

/**
 * The copy spares git from reading every file again. It must be as old as the original: git looks into a file
 * of unchanged size only when the file is not older than the index.
 */
async function copyIndex(live: string, copy: string): Promise<void> {
  try {
    const { atime, mtime } = await stat(live);
    await copyFile(live, copy, constants.COPYFILE_FICLONE);
    await utimes(copy, atime, mtime);
  } catch {
    // Without an index, or with one that changes at this moment, git starts from none.
    await rm(copy, { force: true }).catch(() => {});
  }
}

function checkpointRef(sessionId: string, label: string): string {
  return `refs/vorq/checkpoint/${sessionId.replace(/[^A-Za-z0-9._-]/g, "-")}/${label}`;
}

function failed(step: string, { stderr, spawnError }: GitResult): null {
  const why = stderr.trim() || spawnError.trim() || "(sem detalhe)";
  log("checkpoint", `não foi possível gravar o checkpoint (${step}):`, why);
  return null;
}
