import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { SessionSearchResult } from "../../../shared/sessions/session-search.ts";
import { plain, searchFor } from "../../text/plain.ts";
import type { Action } from "./actions.ts";

export type Entry =
  | { kind: "action"; action: Action }
  | { kind: "session"; meta: SessionMeta }
  /** A session in which the typed text was said. */
  | { kind: "hit"; meta: SessionMeta; hit: SessionSearchResult }
  /** A conversation in chat mode, found by its title or by its text. */
  | { kind: "chat"; hit: SessionSearchResult };

/** This many sessions found by name come before those found by their text, older ones after them. */
const FIRST_SESSIONS = 8;
const MOST_SESSIONS = 200;

interface Sources {
  actions: readonly Action[];
  /** All sessions, newest first. */
  sessions: readonly SessionMeta[];
  /** Sessions that need the person, run, or were used last. */
  current: readonly SessionMeta[];
  hits: readonly SessionSearchResult[];
  chats: readonly SessionSearchResult[];
}

/** The matches for a typed text: actions, then sessions by name, then sessions by their text. */
export function entriesFor(typed: string, { actions, sessions, current, hits, chats }: Sources): Entry[] {
  const toEntry = (meta: SessionMeta): Entry => ({ kind: "session", meta });
  if (typed.trim() === "") return [...current.map(toEntry), ...actions.map(actionEntry)];
  const fits = searchFor(typed);
  const fitting = actions.filter(({ label, keywords = "" }) => fits(plain(`${label} ${keywords}`)));
  const isCalledSo = ({ label }: Action) => fits(plain(label));
  const isTitledSo = (meta: SessionMeta) => fits(plainNames(meta).title);
  // The path is compared too, and "home" or the project's name stands in that of many sessions.
  const found = sessions.filter((meta) => fits(plainNames(meta).titleAndPath));
  const named = [...found.filter(isTitledSo), ...found.filter((meta) => !isTitledSo(meta))];
  const said = hits.flatMap((hit): Entry[] => {
    const meta = sessions.find(({ id }) => id === hit.sessionId);
    // A title is the beginning of the first request, so a match there would only repeat it.
    const isSaid = hit.matches > 0 && !(hit.turnIndex <= 0 && meta && isTitledSo(meta));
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

/** Cached, since there may be thousands of names and all are compared at each typed letter. */
const cachedNames = new WeakMap<SessionMeta, { title: string; titleAndPath: string }>();
function plainNames(meta: SessionMeta) {
  const { title, cwd } = meta;
  const names = cachedNames.get(meta) ?? { title: plain(title), titleAndPath: plain(`${title} ${cwd}`) };
  cachedNames.set(meta, names);
  return names;
}

const actionEntry = (action: Action): Entry => ({ kind: "action", action });
