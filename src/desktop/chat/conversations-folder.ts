import { join } from "node:path";
import { ensureDir, storeRoot } from "../../host/state/state-directory.ts";

export const LOG_SUFFIX = ".jsonl";

/** Where chat keeps its conversations. */
export function conversationsFolder(): string {
  return ensureDir(join(storeRoot(), "conversations"));
}

/** The path of a conversation's log; undefined for an invalid id. */
export const logFile = (id: string) => pathOf(id, LOG_SUFFIX);

/** The path of the folder with a conversation's images, which may not exist. */
export const imageFolder = (id: string) => pathOf(id, "-anexos");

const pathOf = (id: string, ending: string) =>
  isPathSegment(id) ? join(conversationsFolder(), id + ending) : undefined;

/**
 * Whether the name is safe as a part of a path. Ids and file names come from pages and must not lead out of their
 * folder.
 */
export const isPathSegment = (name: string) => !/^\.{0,2}$|[/\\\0]/.test(name);
