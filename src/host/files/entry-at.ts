import { lstatSync, type Stats } from "node:fs";

/** What stands at the path itself, also if that is a link. Undefined when there is nothing, or it can't be seen. */
export function entryAt(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
