import { chmod, mkdir, stat } from "node:fs/promises";
import { dirname } from "node:path";

/** Makes a folder where git keeps its own files. Several people may share those: a new folder has the rights of the one above. */
export async function makeSharedFolder(folder: string): Promise<void> {
  const first = await mkdir(folder, { recursive: true });
  if (!first) return;
  const { mode } = await stat(dirname(first));
  for (let made = folder; made.length >= first.length; made = dirname(made)) await chmod(made, mode & 0o7777);
}
