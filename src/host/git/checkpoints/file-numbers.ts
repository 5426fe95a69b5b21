import { link, rm } from "node:fs/promises";
import { join } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { runGit } from "../command/run-git.ts";
import { type RepositoryFolders, repositoryFolders } from "../repository.ts";

// The drive knows each file by a number, which stays when the file is moved and written anew. Git's index notes it.

const indexBefore = ({ gitDir }: RepositoryFolders) => join(gitDir, "vorq-checkpoint.before");

/** Keeps the index of the last snapshot, before the next one replaces it. */
export async function keepNumbers(repository: RepositoryFolders, index: string): Promise<void> {
  const kept = indexBefore(repository);
  await rm(kept, { force: true }).catch(() => {});
  // Some drives have no links.
  await link(index, kept).catch(() => {});
}

/** Tells of a file whether the snapshot before the last one had it in another place, where nothing is any more. */
export async function findMovedAway(root: string): Promise<(path: string) => boolean> {
  const repository = await repositoryFolders(root);
  const index = repository && indexBefore(repository);
  if (!index || !entryAt(index)?.isFile()) return () => false;
  const args = ["ls-files", "--deleted", "--debug", "-z"];
  const { stdout } = await runGit(args, root, {
    environment: { GIT_INDEX_FILE: index },
    truncateStdout: true,
  });
  const numbers = new Set(
    [...stdout.matchAll(/^ {2}dev: \d+\tino: (\d+)$/gm)].map(([, number]) => Number(number)),
  );
  // Git keeps 32 bits of it, and none on Windows.
  numbers.delete(0);
  return (path) => numbers.has((entryAt(join(root, path))?.ino ?? 0) % 2 ** 32);
}
