import { statSync } from "node:fs";

/** Whether the path is a folder, also through links; false when it can't be read. */
export function isDirectory(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
  } catch {
    return false;
  }
}
