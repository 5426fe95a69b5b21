import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { SessionSearchResult } from "../../../shared/sessions/session-search.ts";
import { plain, searchFor } from "../../text/plain.ts";
import type { Action } from "./actions.ts";

export type Entry =
  | { kind: "action"; action: Action }
  | { kind: "session"; meta: SessionMeta }
  /** A session in which somebody said what was typed. */
  | { kind: "hit"; meta: SessionMeta; hit: SessionSearchResult }
  /** A conversation without the agent, by its title or by what was said in it. */
  | { kind: "chat"; hit: SessionSearchResult };

/** So many by their name come before what was said in others, the older ones after it. */
const FIRST_SESSIONS = 8;
const MOST_SESSIONS = 200;

interface Sources {
  actions: readonly Action[];
  /** All sessions, newest first. */
  sessions: readonly SessionMeta[];
  /** What needs the person, runs or was used last. */
  current: readonly SessionMeta[];
  hits: readonly SessionSearchResult[];
  chats: readonly SessionSearchResult[];
}

/** What fits the words that were typed: actions, then sessions by their name, then what was said in others. */
export function entriesFor(typed: string, { actions, sessions, current, hits, chats }: Sources): Entry[] {
  const toEntry = (meta: SessionMeta): Entry => ({ kind: "session", meta });
  if (typed.trim() === "") return [...current.map(toEntry), ...actions.map(actionEntry)];
  const fits = searchFor(typed);
  const fitting = actions.filter(({ label, keywords = "" }) => fits(plain(`${label} ${keywords}`)));
  const isCalledSo = ({ label }: Action) => fits(plain(label));
  const named = sessions.filter((meta) => fits(plainName(meta)));
  const said = hits.flatMap((hit): Entry[] => {
    const meta = sessions.find(({ id }) => id === hit.sessionId);
    // A title is the beginning of the first request: the same words there say nothing new.
    const isSaid = hit.matches > 0 && !(hit.turnIndex <= 0 && meta && named.includes(meta));
    return meta && isSaid ? [{ kind: "hit", meta, hit }] : [];
  });
  return [
    ...fitting.filter(isCalledSo).map(actionEntry),
    ...fitting.filter((action) => !isCalledSo(action)).map(actionEntry),
    ...named.slice(0, FIRST_SESSIONS).map(toEntry),
    ...said,
    ...chats.map((hit): Entry => ({ kind: "chat", hit })),
    ...named.slice(FIRST_SESSIONS, MOST_SESSIONS).map(toEntry),
  ];
}

/** There can be thousands, and they are looked through at each letter that is typed. */
const plainNames = new WeakMap<SessionMeta, string>();
function plainName(meta: SessionMeta): string {
  const name = plainNames.get(meta) ?? plain(`${meta.title} ${meta.cwd}`);
  plainNames.set(meta, name);
  return name;
}

const actionEntry = (action: Action): Entry => ({ kind: "action", action });
