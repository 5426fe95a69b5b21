import { isAbsolute } from "node:path";
import { scheduledWorkspaceIdentity } from "../../host/bridge/request-params.ts";
import { isDirectory } from "../../host/files/is-directory.ts";
import type { SessionRegistryEntry } from "../../host/sessions/registry-entry.ts";
import { getEntry } from "../../host/sessions/registry-store.ts";
import { parseWhiteboardSessionId, WhiteboardError } from "../../shared/whiteboard/whiteboard-document.ts";

export type WhiteboardAccess = ReturnType<typeof whiteboardAccess>;

/** Checks who may see and change a board: `isAccessible` tells whether the signed-in account may. */
export function whiteboardAccess(isAccessible: (entry: SessionRegistryEntry) => boolean) {
  /** Answers the session's folder; fails when it is not the one that the caller works in. */
  return (sessionId: unknown, cwd?: string): string => {
    const entry = getEntry(parseWhiteboardSessionId(sessionId));
    const isLocal = entry && !entry.harness && !entry.remote;
    const isChild = entry?.subagent !== undefined || entry?.raw?.subagent !== undefined;
    if (!isLocal || isChild) throw new WhiteboardError("unavailable");
    const folder = workspaceIdentity(entry.cwd);
    const isSame = cwd === undefined || workspaceIdentity(cwd) === folder;
    if (!isSame || !isAccessible(entry)) throw new WhiteboardError("unavailable");
    return folder;
  };
}

/** Equal for two paths exactly when they lead to the same folder; fails when the folder is gone. */
function workspaceIdentity(folder: string): string {
  if (!isAbsolute(folder) || !isDirectory(folder)) throw new WhiteboardError("unavailable");
  return scheduledWorkspaceIdentity(folder);
}
