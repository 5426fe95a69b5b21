import { join } from "node:path";
import { ensureDir, storeRoot } from "../../host/state/state-directory.ts";

export const LOG_SUFFIX = ".jsonl";

/** Where chat keeps its conversations. */
export function conversationsFolder(): string {
  return ensureDir(join(storeRoot(), "conversations"));
}

/** The log of a conversation; undefined for an id that can't be one. */
export const logFile = (id: string) => pathOf(id, LOG_SUFFIX);

/** The folder of a conversation's images, which may not exist. */
export const imageFolder = (id: string) => pathOf(id, "-anexos");

const pathOf = (id: string, ending: string) =>
  isPathSegment(id) ? join(conversationsFolder(), id + ending) : undefined;

/** Ids and file names come from pages: none may lead out of its folder. */
export const isPathSegment = (name: string) => !/^\.{0,2}$|[/\\\0]/.test(name);
