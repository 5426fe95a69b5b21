import { realpath, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { isInsideProject } from "../../host/files/path-containment.ts";
import { requiredText } from "./params.ts";

/** The real path of an existing folder inside `root`; throws the reason when there is none. */
export async function folderInside(
  root: string,
  path: string,
): Promise<{ folder: string } | { problem: "outside" | "no-folder" }> {
  const folder = await realpath(path);
  if (!isInsideProject(folder, root)) return { problem: "outside" };
  return (await stat(folder)).isDirectory() ? { folder } : { problem: "no-folder" };
}

/** A folder in the attached one, links resolved; without a path the attached one itself. */
export async function workspaceFolder(root: string, value: unknown): Promise<string> {
  if (value === undefined) return root;
  const path = requiredText(value, "workspace path");
  if (!isAbsolute(path)) throw new Error("The remote workspace path must be absolute.");
  const found = await folderInside(root, path);
  if ("folder" in found) return found.folder;
  throw new Error(
    found.problem === "outside"
      ? "The path is outside the attached remote workspace."
      : "The remote workspace is not a directory.",
  );
}
