import { existsSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { inflate } from "node:zlib";
import { readBoundedFile } from "../../files/bounded-read.ts";
import { repositoryFolders } from "../repository.ts";

const MAX_PACKED_BYTES = 1024 * 1024;
const MAX_BYTES = 16 * MAX_PACKED_BYTES;

/**
 * What git has stored under this id, with its kind and size before a NUL character. Undefined when that doesn't lie in a
 * small file of its own, as new snapshots do. Git itself is not started, since each start holds up the whole host.
 */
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
  const file = join(repository.commonGitDir, "objects", id.slice(0, 2), id.slice(2));
  return existsSync(file) ? file : undefined;
}
