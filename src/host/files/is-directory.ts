import { statSync } from "node:fs";
import { isSilent } from "./silent-drives.ts";

/** Whether the path is a folder, also through links; false when it can't be read, or its drive doesn't answer. */
export function isDirectory(path: string): boolean {
  if (isSilent(path)) return false;
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
  } catch {
    return false;
  }
}
