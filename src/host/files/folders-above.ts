import { dirname } from "node:path";

/** The folders above a relative path; "." stands for the root itself. */
export function foldersAbove(path: string): string[] {
  const folders = ["."];
  for (let folder = dirname(path); !folders.includes(folder); folder = dirname(folder)) folders.push(folder);
  return folders;
}
