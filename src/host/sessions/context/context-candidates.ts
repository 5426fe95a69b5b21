import { isSessionReferenceId } from "../../../shared/sessions/session-references.ts";
import { searchKey } from "../../../shared/text/search-key.ts";
import { canonicalPath } from "../../files/path-containment.ts";
import { readSessionNames } from "../kept/session-names.ts";
import { hasNoMemory, type SessionRegistry } from "../registry-entry.ts";
import { readRegistry } from "../registry-store.ts";
import { isLocalSessionContextEntry } from "./readable-session.ts";

/** An earlier session that a prompt can refer to. */
interface SessionContextCandidate {
  id: string;
  title: string;
  cwd: string;
  updatedAt: number;
}

export interface SessionContextSearch {
  /** The session for which the prompt is written. */
  sessionId?: string;
  /** The folder, for a prompt without a session. */
  cwd?: string;
  query?: string;
  scope?: "host" | "workspace";
}

const MAX_PER_WORKSPACE = 20;
const MAX_CANDIDATES = 200;
const MAX_QUERY = 256;

/**
 * The earlier sessions to offer, filtered by `canRead`; without it, only sessions that belong to no project memory.
 */
export function readSessionContextCandidates(
  search: SessionContextSearch,
  canRead = hasNoMemory,
): SessionContextCandidate[] {
  const registry = readRegistry();
  const caller = search.sessionId === undefined ? undefined : registry.get(search.sessionId);
  if (caller && !canRead(caller)) return [];
  const readable = new Map([...registry].filter(([, entry]) => canRead(entry)));
  return listSessionContextCandidates(readable, search, readSessionNames());
}

/** Sessions of the current folder first, then the latest, with a limit for each folder. */
function listSessionContextCandidates(
  entries: SessionRegistry,
  { sessionId, cwd, query = "", scope = "host" }: SessionContextSearch,
  names: ReadonlyMap<string, string>,
): SessionContextCandidate[] {
  const caller = sessionId === undefined ? undefined : entries.get(sessionId);
  if (caller?.subagent || caller?.harness) return [];
  const workspaceOf = workspaceKeys();
  const folder = caller?.cwd ?? cwd;
  const current = folder ? workspaceOf(folder) : undefined;
  if (scope === "workspace" && current === undefined) return [];

  const wanted = searchKey(query.trim().slice(0, MAX_QUERY));
  const matching = [];
  for (const [id, entry] of entries) {
    if (id === sessionId || entry.subagent || entry.harness || !isSessionReferenceId(id)) continue;
    const candidate = { id, title: names.get(id) ?? entry.title, cwd: entry.cwd, updatedAt: entry.updatedAt };
    const text = `${candidate.title}\n${candidate.cwd}\n${id}`;
    if (wanted && !searchKey(text).includes(wanted)) continue;
    const workspace = workspaceOf(entry.cwd);
    const isCurrent = workspace === current;
    if (isCurrent || scope === "host") matching.push({ candidate, entry, workspace, isCurrent });
  }
  matching.sort(
    (left, right) =>
      Number(right.isCurrent) - Number(left.isCurrent) ||
      right.candidate.updatedAt - left.candidate.updatedAt ||
      left.candidate.title.localeCompare(right.candidate.title) ||
      left.candidate.id.localeCompare(right.candidate.id),
  );

  const offered: SessionContextCandidate[] = [];
  const counts = new Map<string, number>();
  for (const { candidate, entry, workspace } of matching) {
    if (offered.length === MAX_CANDIDATES) break;
    const count = counts.get(workspace) ?? 0;
    // The conversation's file is checked last, since that is slow and most sessions are excluded before.
    if (count === MAX_PER_WORKSPACE || !isLocalSessionContextEntry(entry)) continue;
    counts.set(workspace, count + 1);
    offered.push(candidate);
  }
  return offered;
}

/** Two paths to the same folder get the same key. */
function workspaceKeys() {
  const keys = new Map<string, string>();
  return (folder: string): string => {
    const key = keys.get(folder) ?? canonicalPath(folder);
    keys.set(folder, key);
    return key;
  };
}
