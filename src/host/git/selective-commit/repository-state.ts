import { createHash, type Hash } from "node:crypto";
import { constants, lstatSync, readFileSync, readlinkSync, type Stats } from "node:fs";
import { open, readdir } from "node:fs/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { CommitScope } from "../../../shared/git/commit-selection.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { about, safePath } from "./safe-path.ts";
import { git, staleMessage, type Worktree } from "./selection-git.ts";
import { parseStatus, STATUS, type StatusEntry } from "./status.ts";

const MAX_FILE_BYTES = 64 * 1024 * 1024;
const MAX_SNAPSHOT_BYTES = 256 * 1024 * 1024;
/** Small files are read at once, many of them before others have their turn. */
const SMALL_BYTES = 256 * 1024;
const SMALL_BYTES_AT_ONCE = 2 * 1024 * 1024;
const FILES_AT_ONCE = 100;

/** What says that git is in the middle of something. */
const UNDER_WAY = [
  "MERGE_HEAD",
  "CHERRY_PICK_HEAD",
  "REVERT_HEAD",
  "rebase-merge",
  "rebase-apply",
  "sequencer",
  "BISECT_LOG",
];

/** The repository as one selection sees it. */
export interface RepositoryState {
  scope: Omit<CommitScope, "folder">;
  entries: ReadonlyMap<string, StatusEntry>;
}

export async function readState(worktree: Worktree): Promise<RepositoryState> {
  const { root, gitDir } = worktree;
  const [output, names] = await Promise.all([git(worktree, STATUS), readdir(gitDir)]);
  const { branch, head, isPublished, entries } = parseStatus(output);
  const blockedReason = reasonToWait(branch, entries, names);
  // Git's output names every object in which index and last commit differ. What is published does not matter.
  const changes = output.replace(/^(?:# [^\0]*\0)+/, "");
  const snapshot = createHash("sha256");
  snapshot.update(JSON.stringify([root, branch, head, changes, blockedReason ?? null]));
  const paths = new Set(entries.flatMap(({ path, from }) => (from ? [path, from] : [path])));
  await addFiles(snapshot, root, paths).catch((error: NodeJS.ErrnoException) => {
    // Gone between git's look and ours.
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
  };
}

function reasonToWait(branch: string, entries: StatusEntry[], inGitDir: string[]): string | undefined {
  if (UNDER_WAY.some((name) => inGitDir.includes(name))) {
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

/** The state of every changed file goes into the snapshot, so that nothing is committed that was not looked at. */
async function addFiles(snapshot: Hash, root: string, paths: ReadonlySet<string>): Promise<void> {
  const checked = new Set<string>();
  let total = 0;
  let [files, bytes] = [0, 0];
  for (const path of [...paths].sort()) {
    const target = safePath(root, path, checked);
    snapshot.update(JSON.stringify(path));
    const status = lstatSync(target, { throwIfNoEntry: false });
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
    if (status.size > SMALL_BYTES) {
      await addLargeFile(snapshot, target);
      continue;
    }
    snapshot.update(readFileSync(target));
    [files, bytes] = [files + 1, bytes + status.size];
    if (files < FILES_AT_ONCE && bytes < SMALL_BYTES_AT_ONCE) continue;
    [files, bytes] = [0, 0];
    await nextTurn();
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

async function addLargeFile(snapshot: Hash, path: string): Promise<void> {
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    for await (const chunk of file.createReadStream({ autoClose: false, highWaterMark: 1024 * 1024 })) {
      snapshot.update(chunk);
    }
  } finally {
    await file.close();
  }
}
