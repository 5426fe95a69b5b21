import { type Signal, signal } from "@preact/signals";
import { keepBeside } from "../../../store/kept/keep-beside.ts";
import type { KeptDrafts } from "../../../store/kept/kept-drafts.ts";
import type { Session } from "../../../store/session/session.ts";
import { NOTHING_WRITTEN, type Writing } from "../../../store/writing/writing.ts";

/** Edited texts of earlier requests, by the request's number. */
export type EditedRequests = Readonly<Record<number, Writing>>;

const known = new WeakMap<Session, Signal<EditedRequests>>();

/** Stored like all unsent text, so that they survive the window. */
export function editedRequests(session: Session, drafts: KeptDrafts): Signal<EditedRequests> {
  const edited = known.get(session) ?? keptRequests(session, drafts);
  known.set(session, edited);
  return edited;
}

function keptRequests(session: Session, drafts: KeptDrafts): Signal<EditedRequests> {
  const keyOf = (id: string | null) => `requests ${id ?? ""}`;
  // Only edited requests are stored under this name.
  const edited = signal((drafts.draftOf(keyOf(session.id.peek())).form ?? {}) as EditedRequests);
  keepBeside(drafts, session.id, keyOf, () => {
    const form = { ...edited.value };
    return { ...NOTHING_WRITTEN, ...(Object.keys(form).length > 0 && { form }) };
  });
  return edited;
}
