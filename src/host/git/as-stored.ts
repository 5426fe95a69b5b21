import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

/**
 * From now on, git writes and stores each file of this git folder as it is, whatever rules the repository has for line
 * ends, keywords, encodings and filters.
 */
export async function keepAsStored(gitFolder: string): Promise<void> {
  const info = join(gitFolder, "info");
  await mkdir(info, { recursive: true, mode: 0o700 });
  await writeFile(join(info, "attributes"), "* -text -filter -ident !working-tree-encoding\n");
}
