import { createHash, randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { chmod, mkdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { deflate } from "node:zlib";

const AUTHOR = "vorq <checkpoint@vorq.local>";

/**
 * Writes a commit without parents as git does, and answers its id. Git itself is not started, since each start holds up
 * the whole host.
 */
export async function writeCommit(objects: string, tree: string, message: string): Promise<string> {
  const by = `${AUTHOR} ${Math.floor(Date.now() / 1000)} +0000`;
  const text = Buffer.from(`tree ${tree}\nauthor ${by}\ncommitter ${by}\n\n${message}`);
  const object = Buffer.concat([Buffer.from(`commit ${text.length}\0`), text]);
  const digest = createHash(tree.length === 40 ? "sha1" : "sha256");
  const id = digest.update(object).digest("hex");
  const folder = join(objects, id.slice(0, 2));
  const file = join(folder, id.slice(2));
  // The same files were stored within this second. Some systems don't replace files that nobody may write to.
  if (existsSync(file)) return id;
  // A repository that several people share has its rights on the folder of all objects.
  if (await mkdir(folder, { recursive: true })) await chmod(folder, (await stat(objects)).mode & 0o7777);
  // Git removes files with such names if they are left over.
  const unfinished = join(folder, `tmp_obj_${randomUUID()}`);
  try {
    await writeFile(unfinished, await promisify(deflate)(object), { flag: "wx", mode: 0o444, flush: true });
    await rename(unfinished, file);
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
  return id;
}
