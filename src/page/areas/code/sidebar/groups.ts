import type { SessionMeta } from "../../../../shared/protocol/agent-events.ts";
import type { MenuBarRow } from "../../../../shared/protocol/shell-protocol.ts";
import { isProjectless } from "../../../../shared/sessions/projectless-folder.ts";

/** What belongs into "Now": whatever needs the person, runs, or has ended while they looked elsewhere. */
export const isNow = ({ state, unseen }: MenuBarRow) => state === "waiting" || state === "running" || unseen;

interface Project {
  /** "" for all sessions without a project. */
  folder: string;
  sessions: readonly SessionMeta[];
}

/** Sessions by folder: the project used last comes first, and in each the pinned ones stand on top. */
export function projectsOf(sessions: readonly SessionMeta[]): Project[] {
  const byFolder = new Map<string, SessionMeta[]>();
  for (const meta of sessions.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
    const folder = isProjectless(meta.cwd) ? "" : meta.cwd;
    const group = byFolder.get(folder);
    if (group) group.push(meta);
    else byFolder.set(folder, [meta]);
  }
  return [...byFolder].map(([folder, group]) => ({
    folder,
    sessions: group.toSorted((a, b) => Number(b.pinned === true) - Number(a.pinned === true)),
  }));
}
