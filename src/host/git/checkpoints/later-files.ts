import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { quietGit, runGit } from "../command/run-git.ts";
import { wholeAnswer } from "../command/whole-answer.ts";
import { repositoryFolders } from "../repository.ts";
import { changedBetween, type Pair } from "./compare-snapshots.ts";
import { eachBatch } from "./git-paths.ts";
import { writeCommit } from "./loose-objects.ts";
import { notedFiles, withNotes } from "./snapshot-notes.ts";

/**
 * A snapshot like the first one, in which the chosen files are as in the later one of that place. Null when git can't
 * make it, or has stored the later ones by other rules.
 */
export async function withLaterFiles(
  root: string,
  first: string,
  later: readonly (string | undefined)[],
  isChosen: (path: string, place: number) => boolean,
): Promise<string | null> {
  try {
    const pairs = later.map((commit): Pair => [first, commit]);
    const changes = await changedBetween(root, pairs);
    const notes = await notedFiles(root, first);
    const entries: string[] = [];
    for (const [place, commit = ""] of later.entries()) {
      const chosen = new Set(changes[place]?.filter((path) => isChosen(path, place)));
      if (chosen.size === 0) continue;
      const { storedWith, ownBytes, ownersOnly } = await notedFiles(root, commit);
      const hasOtherRules = changes[place]?.some((path) => basename(path) === ".gitattributes");
      if (hasOtherRules || storedWith.join() !== notes.storedWith.join()) return null;
      const joined = (before: string[], then: string[]) => [
        ...before.filter((path) => !chosen.has(path)),
        ...then.filter((path) => chosen.has(path)),
      ];
      notes.ownBytes = joined(notes.ownBytes, ownBytes);
      notes.ownersOnly = joined(notes.ownersOnly, ownersOnly);
      const list = ["--literal-pathspecs", "ls-tree", "-r", "-z", commit, "--"];
      const held = await eachBatch([...chosen], (batch) => wholeAnswer(quietGit([...list, ...batch]), root));
      // The first kind of line takes a path out.
      entries.push(...[...chosen].map((path) => `0 ${"0".repeat(commit.length)}\t${path}`), ...held);
    }
    if (entries.length === 0) return first;
    return await commitWith(root, first, entries.filter(Boolean), withNotes("vorq checkpoint", notes));
  } catch (error) {
    log("checkpoint", errorMessage(error));
    return null;
  }
}

/** Commits the snapshot's files with these entries, which are lines as `git ls-tree` prints them. */
async function commitWith(
  root: string,
  snapshot: string,
  entries: readonly string[],
  message: string,
): Promise<string> {
  const repository = await repositoryFolders(root);
  if (!repository) throw new Error("there is no repository");
  const index = join(repository.gitDir, `vorq-checkpoint-${randomUUID()}.index`);
  const git = async (args: readonly string[], input: readonly string[] = []) => {
    const { ok, stdout, stderr } = await runGit(args, root, {
      environment: { GIT_INDEX_FILE: index },
      input,
    });
    if (!ok) throw new Error(stderr);
    return stdout.trim();
  };
  try {
    await git(["read-tree", snapshot]);
    await git(["update-index", "--replace", "-z", "--index-info"], entries);
    return await writeCommit(repository, await git(["write-tree"]), message);
  } finally {
    await rm(index, { force: true });
  }
}
