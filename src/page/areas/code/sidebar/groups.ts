import type { SessionMeta } from "../../../../shared/protocol/agent-events.ts";
import type { MenuBarRow } from "../../../../shared/protocol/shell-protocol.ts";

/** What belongs into "Now": whatever needs the person, runs, or has ended while they looked elsewhere. */
export const isNow = ({ state, unseen }: MenuBarRow) => state === "waiting" || state === "running" || unseen;

export interface Project {
  folder: string;
  sessions: readonly SessionMeta[];
}

/** Sessions by folder: the project used last comes first, and in each the pinned ones stand on top. */
export function projectsOf(sessions: readonly SessionMeta[]): Project[] {
  const byFolder = new Map<string, SessionMeta[]>();
  for (const meta of sessions.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
    const group = byFolder.get(meta.cwd);
    if (group) group.push(meta);
    else byFolder.set(meta.cwd, [meta]);
  }
  return [...byFolder].map(([folder, group]) => ({
    folder,
    sessions: group.toSorted((a, b) => Number(b.pinned === true) - Number(a.pinned === true)),
  }));
}

/** Sessions whose title or folder holds every word that was typed. */
export function matching(sessions: readonly SessionMeta[], typed: string): SessionMeta[] {
  const words = plain(typed).split(/\s+/).filter(Boolean);
  return sessions.filter(({ title, cwd }) => {
    const text = plain(`${title} ${cwd}`);
    return words.every((word) => text.includes(word));
  });
}

/** Without accents and capitals: one types "sessao" and means "Sessão". */
const plain = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
