import { createHash, randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { deflate, inflate } from "node:zlib";
import { readBoundedFile } from "../../files/bounded-read.ts";
import { type RepositoryFolders, repositoryFolders } from "../repository.ts";
import { makeSharedFolder } from "./shared-folder.ts";

// Objects of git that lie in files of their own, as new ones do. They are read and written as git does it, but git itself
// is not started, since each start holds up the whole host.

const AUTHOR = "vorq <checkpoint@vorq.local>";
const MAX_PACKED_BYTES = 1024 * 1024;
const MAX_BYTES = 16 * MAX_PACKED_BYTES;
const MAX_ATTEMPTS = 5;

/** The object with its kind and size before a NUL character. Undefined when it doesn't lie in a small file of its own. */
export async function looseObject(root: string, id: string): Promise<string | undefined> {
  const file = await fileOf(root, id);
  if (!file) return undefined;
  try {
    const packed = readBoundedFile(file, ({ size }) => size <= MAX_PACKED_BYTES);
    return packed ? String(await promisify(inflate)(packed, { maxOutputLength: MAX_BYTES })) : undefined;
  } catch {
    return undefined;
  }
}

/** The tree of a commit or tree, if both lie in files of their own. */
export async function looseTree(root: string, id: string): Promise<string | undefined> {
  const object = await looseObject(root, id);
  if (object?.startsWith("tree ")) return id;
  const [, tree] = /^commit \d+\0tree ([0-9a-f]+)\n/.exec(object ?? "") ?? [];
  return tree && (await fileOf(root, tree)) && tree;
}

async function fileOf(root: string, id: string): Promise<string | undefined> {
  const repository = await repositoryFolders(root);
  if (!repository || !/^[0-9a-f]{40,64}$/.test(id)) return undefined;
  const file = objectFile(repository.commonGitDir, id);
  return existsSync(file) ? file : undefined;
}

/** Where git keeps the object as long as it isn't packed. */
export const objectFile = (commonGitDir: string, id: string) =>
  join(commonGitDir, "objects", id.slice(0, 2), id.slice(2));

/**
 * Writes a commit without parents, and answers its id. Its committer's date makes it the oldest of all: a fetch offers the
 * server the newest commits first, and asks again and again until the server knows one.
 */
export async function writeCommit(
  { commonGitDir }: RepositoryFolders,
  tree: string,
  message: string,
): Promise<string> {
  const now = Math.floor(Date.now() / 1000);
  const heads = `tree ${tree}\nauthor ${AUTHOR} ${now} +0000\ncommitter ${AUTHOR} 0 +0000\n`;
  const text = Buffer.from(`${heads}\n${message}`);
  const object = Buffer.concat([Buffer.from(`commit ${text.length}\0`), text]);
  const digest = createHash(tree.length === 40 ? "sha1" : "sha256");
  const id = digest.update(object).digest("hex");
  const file = objectFile(commonGitDir, id);
  const packed = await promisify(deflate)(object);
  for (let attempt = 1; ; attempt++) {
    // The same files were stored within this second. Some systems don't replace files that nobody may write to.
    if (existsSync(file)) return id;
    try {
      await writeObject(file, packed);
      return id;
    } catch (error) {
      // While git tidies up, it removes each folder that is empty, also one that was just made here.
      if ((error as NodeJS.ErrnoException).code !== "ENOENT" || attempt === MAX_ATTEMPTS) throw error;
    }
  }
}

async function writeObject(file: string, packed: Buffer): Promise<void> {
  const folder = dirname(file);
  await makeSharedFolder(folder);
  // Git removes files with such names if they are left over.
  const unfinished = join(folder, `tmp_obj_${randomUUID()}`);
  try {
    await writeFile(unfinished, packed, { flag: "wx", mode: 0o444, flush: true });
    await rename(unfinished, file);
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
}
