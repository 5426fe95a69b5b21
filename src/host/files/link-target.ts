import { lstatSync, readlinkSync } from "node:fs";

/** As many links as the system follows before it gives up. */
export const MAX_LINKS = 40;

/** Where a link leads, as it is written; null for anything else. */
export function linkTarget(path: string): string | null {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(path) : null;
  } catch {
    return null;
  }
}
