/*
 * Builds one snapshot out of several without touching the repository's own index. It compares each
 * snapshot with the one before, so `later` must be in the order the snapshots were taken, and
 * gathers index entries for the listed paths while merging the notes. A temporary index filled
 * from the first snapshot then takes these entries and becomes a new commit. A failure on the way
 * is logged and answered with null.
 */
import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import { differencesBetween, type Pair } from "./compare-snapshots.ts";
import { writeCommit } from "./loose-objects.ts";
import { notedFiles, withNotes } from "./snapshot-notes.ts";

/**
 * A snapshot like the first one, in which the files listed for later ones are as in those. Null when git can't make it,
 * or has stored the later ones by other rules.
 */
export async function withLaterFiles(
  root: string,
  first: string,
  later: ReadonlyMap<string, readonly string[]>,
): Promise<string | null> {
  if (later.size === 0) return first;
  try {
    const notes = await notedFiles(root, first);
    const missing = new Set(notes.leftOut);
    const entries: string[] = [];
    const snapshots = [first, ...later.keys()];
    // Each pair is a snapshot and its predecessor: for first A and later B, C these are [A, B] and
    // [B, C].
    const steps = snapshots.slice(1).map((commit, place): Pair => [snapshots[place], commit]);
    const changes = (await differencesBetween(root, steps)).values();
    /** What has changed since the first snapshot. */
    const changed = new Map<string, string>();
    for (const [commit, paths] of later) {
      const chosen = new Set(paths);
      const { storedWith, ownBytes, ownersOnly, leftOut } = await notedFiles(root, commit);
      // Blobs stored under different rules can't be mixed in one snapshot.
      if (storedWith.join() !== notes.storedWith.join()) return null;
      // Notes on chosen paths come from the later snapshot, all others stay as they were.
      const joined = (before: string[], then: string[]) => [
        ...before.filter((path) => !chosen.has(path)),
        ...then.filter((path) => chosen.has(path)),
      ];
      notes.ownBytes = joined(notes.ownBytes, ownBytes);
      notes.ownersOnly = joined(notes.ownersOnly, ownersOnly);
      for (const place of leftOut) missing.add(place);
      // The differences are read in step with `later`, one for each commit.
      const changedSince = changes.next().value;
      if (!changedSince) throw new Error("a snapshot is missing");
      for (const [path, { before, now }] of changedSince) {
        // Even an unlisted file of rules counts, since it can alter how others are converted.
        if (basename(path) === ".gitattributes") return null;
        // Unchosen paths are recorded too: a later snapshot may list a path that changed earlier.
        // Mode 0 makes `update-index` remove the path.
        changed.set(path, now ? `${now.mode} ${now.id}` : `0 ${before?.id}`);
      }
      for (const path of chosen) {
        // A path without an entry is still as in the first snapshot. If several snapshots list a
        // path, its last entry wins.
        const entry = changed.get(path);
        if (entry) entries.push(`${entry}\t${path}`);
      }
    }
    if (entries.length === 0 && missing.size === notes.leftOut.length) return first;
    const message = withNotes("vorq checkpoint", { ...notes, leftOut: [...missing] });
    return await commitWith(root, first, entries, message);
  } catch (error) {
    log("checkpoint", errorMessage(error));
    return null;
  }
}

/** Commits the snapshot's files with these entries. Those without a mode take a file out. */
async function commitWith(
  root: string,
  snapshot: string,
  entries: readonly string[],
  message: string,
): Promise<string> {
  const repository = await repositoryFolders(root);
  if (!repository) throw new Error("there is no repository");
  // The random name keeps simultaneous runs apart.
  const index = join(repository.gitDir, `vorq-checkpoint-${randomUUID()}.index`);
  const git = async (args: readonly string[], input: readonly string[] = []) => {
    // A part of a split index would stay behind in the git folder.
    const { ok, stdout, stderr } = await runGit(["-c", "core.splitIndex=false", ...args], root, {
      environment: { GIT_INDEX_FILE: index },
      input,
    });
    if (!ok) throw new Error(stderr);
    return stdout.trim();
  };
  try {
    await git(["read-tree", snapshot]);
    // `--replace` lets a file take the place of a folder with the same name, or the reverse.
    await git(["update-index", "--replace", "-z", "--index-info"], entries);
    return await writeCommit(repository, await git(["write-tree"]), message);
  } finally {
    await rm(index, { force: true });
  }
}
