import { realpath, stat } from "node:fs/promises";
import { isInsideProject } from "../host/files/path-containment.ts";

/** The real path of an existing folder in `root`, or why there is none. */
export async function folderInside(
  root: string,
  path: string,
): Promise<{ folder: string } | { problem: "outside" | "no-folder" }> {
  const folder = await realpath(path);
  if (!isInsideProject(folder, root)) return { problem: "outside" };
  return (await stat(folder)).isDirectory() ? { folder } : { problem: "no-folder" };
}
