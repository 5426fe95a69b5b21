import { createHash } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { entryAt } from "../../files/entry-at.ts";
import { mapInTurns } from "../../waiting/in-turns.ts";
import type { RepositoryFolders } from "../repository.ts";
import { names } from "./git-paths.ts";
import type { IndexedGit } from "./own-bytes.ts";

/** What git stores in place of a file whose content its extension for large files keeps elsewhere. "" for a link. */
export async function largeFilePointer(file: string): Promise<string> {
  const entry = await lstat(file);
  if (!entry.isFile()) return "";
  const digest = createHash("sha256");
  await pipeline(createReadStream(file), digest);
  return pointerTo(digest.digest("hex"), entry.size);
}

const pointerTo = (digest: string, size: number) =>
  `version https://git-lfs.github.com/spec/v1\noid sha256:${digest}\nsize ${size}\n`;

/**
 * The files for which git's index may hold such a pointer although no rule keeps their content elsewhere anymore: git
 * doesn't read them again until they change.
 */
export async function formerLargeFiles(
  { root, commonGitDir }: RepositoryFolders,
  git: IndexedGit,
): Promise<string[]> {
  if (!existsSync(join(commonGitDir, "lfs/objects"))) return [];
  const args = ["ls-files", "--stage", "-z", "--", ":/", ":(top,exclude,attr:filter=lfs)"];
  const { stdout } = await git(args, { truncateStdout: true });
  const standing = await mapInTurns(names(stdout), (line) => {
    const [about = "", path = ""] = line.split(/\t(.*)/s);
    const file = entryAt(join(root, path));
    return file?.isFile() ? [{ path, id: about.split(" ")[1], size: file.size }] : [];
  });
  const files = standing.flat();
  const input = files.map(({ id }) => `${id}\n`).join("");
  const sizes = (await git(["cat-file", "--batch-check=%(objectsize)"], { input })).stdout.split("\n");
  const isPointer = ({ size }: { size: number }, place: number) =>
    pointerTo("0".repeat(64), size).length === Number(sizes[place]);
  return files.filter(isPointer).map(({ path }) => path);
}
