import { mkdirSync, renameSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join } from "node:path";

/** In tests, the package "trash" is this: nothing goes to the real trash of whoever runs them. */
export default async function trash(paths: readonly string[]): Promise<void> {
  const folder = join(homedir(), ".Trash");
  mkdirSync(folder, { recursive: true });
  for (const path of paths) renameSync(path, join(folder, basename(path)));
}
