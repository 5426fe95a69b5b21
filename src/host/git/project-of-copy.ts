import { existsSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { readBoundedFile } from "../files/bounded-read.ts";
import { canonicalPath } from "../files/path-containment.ts";
import { isSilent } from "../files/silent-drives.ts";

const MAX_LINE_BYTES = 32 * 1024;

/**
 * The folder in the main checkout for one in a linked worktree. Any folder can claim to be a worktree, so the main
 * repository must list it: git keeps the way back to each worktree there.
 */
export function projectOfCopy(folder: string): string | undefined {
  const link = join(folder, ".git");
  const parent = dirname(folder);
  if (isSilent(link)) return undefined;
  if (parent !== folder && !existsSync(link)) {
    const project = projectOfCopy(parent);
    return project && join(project, basename(folder));
  }
  const [, named] = /^gitdir: (.+)\n?$/.exec(readLine(link)) ?? [];
  if (!named) return undefined;
  const gitDir = canonicalPath(resolve(folder, named));
  const [, project] = /^(.+)[\\/]\.git[\\/]worktrees[\\/][^\\/]+$/.exec(gitDir) ?? [];
  const listed = project && readLine(join(gitDir, "gitdir")).replace(/\n$/, "");
  return listed && canonicalPath(resolve(gitDir, listed)) === canonicalPath(link) ? project : undefined;
}

/** The text of a small file; "" when there is none. */
function readLine(file: string): string {
  if (isSilent(file)) return "";
  try {
    return readBoundedFile(file, ({ size }) => size <= MAX_LINE_BYTES)?.toString() ?? "";
  } catch {
    return "";
  }
}
