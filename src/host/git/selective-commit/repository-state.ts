import { createHash, type Hash } from "node:crypto";
import { constants, readFileSync, readlinkSync, type Stats } from "node:fs";
import { open, readdir } from "node:fs/promises";
import type { CommitScope } from "../../../shared/git/commit-selection.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { entryAt } from "../../files/entry-at.ts";
import { inTurns } from "../../waiting/in-turns.ts";
import { about, safePath } from "./safe-path.ts";
import { git, type KnownContents, staleMessage, type Worktree } from "./selection-git.ts";
import { parseStatus, STATUS, type StatusEntry } from "./status.ts";

const MAX_FILE_BYTES = 64 * 1024 * 1024;
const MAX_SNAPSHOT_BYTES = 256 * 1024 * 1024;
/** Smaller files are read synchronously. */
const SMALL_BYTES = 256 * 1024;

/** Files that exist while git is in the middle of an operation. */
const UNDER_WAY = [
  "MERGE_HEAD",
  "CHERRY_PICK_HEAD",
  "REVERT_HEAD",
  "rebase-merge",
  "rebase-apply",
  "sequencer",
  "BISECT_LOG",
];

export const isGitUnderWay = (inGitDir: readonly string[]): boolean =>
  UNDER_WAY.some((name) => inGitDir.includes(name));

/** The state of a repository on which a selection is based. */
export interface RepositoryState {
  scope: Omit<CommitScope, "folder">;
  entries: ReadonlyMap<string, StatusEntry>;
  contents: KnownContents;
}

export async function readState(worktree: Worktree): Promise<RepositoryState> {
  const { root, gitDir, contents } = worktree;
  const [output, names] = await Promise.all([git(worktree, STATUS), readdir(gitDir)]);
  const { branch, head, isPublished, entries } = parseStatus(output);
  const blockedReason = reasonToWait(branch, entries, names);
  // The output names every object that differs between index and last commit. Lines about the upstream branch are
  // removed, since they don't matter.
  const changes = output.replace(/^(?:# [^\0]*\0)+/, "");
  const snapshot = createHash("sha256");
  snapshot.update(JSON.stringify([root, branch, head, changes, blockedReason ?? null]));
  const paths = new Set(entries.flatMap(({ path, from }) => (from ? [path, from] : [path])));
  await addFiles(snapshot, root, paths, contents).catch((error: NodeJS.ErrnoException) => {
    // The file was deleted after git had listed it.
    throw error.code === "ENOENT" ? new Error(staleMessage()) : error;
  });
  return {
    scope: {
      repoRoot: root,
      branch,
      head,
      isPublished,
      snapshot: snapshot.digest("hex"),
      changes: entries.map(({ committed, indexedId, submodule, ...change }) => change),
      ...(blockedReason && { blockedReason }),
    },
    entries: new Map(entries.map((entry) => [entry.path, entry])),
    contents,
  };
}

function reasonToWait(branch: string, entries: StatusEntry[], inGitDir: string[]): string | undefined {
  if (isGitUnderWay(inGitDir)) {
    return t(
      "Conclua a operação Git em andamento antes de fazer commit.",
      "Finish the Git operation in progress before committing.",
    );
  }
  if (entries.some(({ conflict }) => conflict)) {
    return t("Resolva os conflitos antes de fazer commit.", "Resolve conflicts before committing.");
  }
  if (branch !== "") return undefined;
  return t(
    "Crie ou selecione uma branch antes de fazer commit.",
    "Create or select a branch before committing.",
  );
}

/** Within this time, some file systems may give two changes the same time. */
const SAME_TIME_MS = 2500;

/** Adds the state of every changed file to the snapshot, so that only reviewed content can be committed. */
async function addFiles(
  snapshot: Hash,
  root: string,
  paths: ReadonlySet<string>,
  contents: KnownContents,
): Promise<void> {
  const checked = new Set<string>();
  for (const path of contents.keys()) if (!paths.has(path)) contents.delete(path);
  let total = 0;
  const takeTurns = inTurns();
  for (const path of [...paths].sort()) {
    await takeTurns();
    const target = safePath(root, path, checked);
    snapshot.update(JSON.stringify(path));
    const status = entryAt(target);
    if (!status) {
      snapshot.update("missing");
      continue;
    }
    snapshot.update(JSON.stringify([status.mode, status.size, status.mtimeMs]));
    if (status.isSymbolicLink()) snapshot.update(readlinkSync(target));
    if (!status.isFile()) {
      refuseSpecial(path, status);
      continue;
    }
    total += status.size;
    if (status.size > MAX_FILE_BYTES || total > MAX_SNAPSHOT_BYTES) {
      throw about(
        path,
        t(
          "Os arquivos alterados são grandes demais para este fluxo de commit.",
          "Changed files are too large for this commit flow.",
        ),
      );
    }
    // `ctime` is used since no program can set it.
    const stamp = [status.dev, status.ino, status.size, status.ctimeMs].join(" ");
    const known = contents.get(path);
    const isKnown = known?.stamp === stamp;
    const digest = isKnown ? known.digest : await digestOf(target, status.size).catch(unlessClosed(stamp));
    if (!isKnown && Date.now() - status.ctimeMs > SAME_TIME_MS) contents.set(path, { stamp, digest });
    snapshot.update(digest);
  }
}

function refuseSpecial(path: string, status: Stats): void {
  if (status.isDirectory() || status.isSymbolicLink()) return;
  throw about(
    path,
    t(
      "Este tipo de arquivo não pode ser incluído no commit.",
      "This file type cannot be included in the commit.",
    ),
  );
}

/** On a Mac, the system also keeps programs out of files; on Windows, another program that has a file open does. */
const CLOSED = ["EACCES", "EPERM", "EBUSY"];

/** Git itself refuses to commit a file that only a container or an administrator may read. It keeps no others out. */
const unlessClosed = (stamp: string) => (error: NodeJS.ErrnoException) => {
  if (CLOSED.includes(error.code ?? "")) return stamp;
  throw error;
};

async function digestOf(path: string, size: number): Promise<string> {
  const digest = createHash("sha256");
  if (size <= SMALL_BYTES) return digest.update(readFileSync(path)).digest("base64");
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    for await (const chunk of file.createReadStream({ autoClose: false, highWaterMark: 1024 * 1024 })) {
      digest.update(chunk);
    }
  } finally {
    await file.close();
  }
  return digest.digest("base64");
}
