import type { SessionMeta } from "../../../../shared/protocol/agent-events.ts";
import type { MenuBarRow } from "../../../../shared/protocol/shell-protocol.ts";
import { isProjectless } from "../../../../shared/sessions/projectless-folder.ts";

/** Sessions for the list "Now": they need the person, run, or have ended unseen. */
export const isNow = ({ state, unseen }: MenuBarRow) => state === "waiting" || state === "running" || unseen;

interface Project {
  /** "" for the sessions without a project. */
  folder: string;
  sessions: readonly SessionMeta[];
}

/** The folder of a session's project, or "" without one. */
export const projectFolder = (
  { cwd, copyOf }: Pick<SessionMeta, "cwd" | "copyOf">,
  projectOf: (folder: string) => string,
) => (isProjectless(cwd) ? "" : projectOf(copyOf ?? cwd));

/** The sessions by project. The most recently used project is first, and pinned sessions come first in each. */
export function projectsOf(
  sessions: readonly SessionMeta[],
  projectOf: (folder: string) => string,
): Project[] {
  const byFolder = new Map<string, SessionMeta[]>();
  for (const meta of sessions.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
    const folder = projectFolder(meta, projectOf);
    const group = byFolder.get(folder);
    if (group) group.push(meta);
    else byFolder.set(folder, [meta]);
  }
  return [...byFolder].map(([folder, group]) => ({
    folder,
    sessions: group.toSorted((a, b) => Number(b.pinned === true) - Number(a.pinned === true)),
  }));
}
