/*
 * Reduces the state of a Git working tree to one SHA-256 hex string. The folder is resolved to its
 * repository root first, a Git snapshot then supplies the head, index and untracked data, and a
 * WorkspaceLook adds the files of the table. A second snapshot and a last look at the visited
 * paths must agree with the first readings before the digest is returned, so a change made during
 * the reading ends in an error and not in a mixed hash.
 */
import { createHash } from "node:crypto";
import { realpath } from "node:fs/promises";
import { t } from "../../../shared/language/ui-language.ts";
import { isWithin } from "../../files/path-containment.ts";
import { boundedRead, type Reader } from "./bounded-reader.ts";
import { changed, unsupported } from "./failures.ts";
import { fileTable, isSame, takeSnapshot, textOf } from "./git-snapshot.ts";
import { feed, WorkspaceLook } from "./workspace-look.ts";

/**
 * A hash of the folder's repository: the commit, the index, the untracked files and the content of every file. Throws
 * if something can't be read exactly or changes meanwhile.
 */
export function workflowWorkspaceFingerprint(cwd: string): Promise<string> {
  return boundedRead(async (reader) => {
    const { root, directory } = await workspaceLocation(cwd, reader);
    const before = await takeSnapshot(root, reader);
    const files = fileTable(root, before);
    const look = new WorkspaceLook(root, reader);
    const digest = createHash("sha256");
    const heads = ["workflow-workspace-v1", root, directory, before.head, before.index, before.untracked];
    for (const field of heads) feed(digest, field);
    // Sorting makes the hash independent of the order in which the table was filled. The value
    // true marks a tracked file, which may be missing.
    for (const name of [...files.keys()].sort()) await look.feedFile(digest, name, files.get(name) === true);
    if (!isSame(before, await takeSnapshot(root, reader))) throw changed();
    await look.verify();
    return digest.digest("hex");
  });
}

/** The root of the working tree. */
export function workflowWorkspaceRoot(cwd: string): Promise<string> {
  return boundedRead(async (reader) => (await workspaceLocation(cwd, reader)).root);
}

async function workspaceLocation(cwd: string, reader: Reader): Promise<{ root: string; directory: string }> {
  const directory = await realpath(cwd);
  let top: string;
  try {
    top = textOf(await reader.git(directory, ["rev-parse", "--show-toplevel"]));
  } catch (error) {
    throw new Error(
      t(
        "Fluxos de trabalho duráveis exigem um espaço de trabalho Git legível.",
        "Durable workflows require a readable Git workspace.",
      ),
      { cause: error },
    );
  }
  // Strips just the one newline that Git prints, so a folder name that itself ends in a space
  // stays intact.
  const root = await realpath(top.replace(/\n$/, ""));
  if (!isWithin(root, directory)) throw unsupported();
  return { root, directory };
}
