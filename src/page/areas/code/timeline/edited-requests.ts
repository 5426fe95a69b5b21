import { type Signal, signal } from "@preact/signals";
import { keepBeside } from "../../../store/kept/keep-beside.ts";
import type { KeptDrafts } from "../../../store/kept/kept-drafts.ts";
import { onePer } from "../../../store/one-per.ts";
import type { Session } from "../../../store/session/session.ts";
import { NOTHING_WRITTEN, type Writing } from "../../../store/writing/writing.ts";

/** Edited texts of earlier requests, by the request's number. */
export type EditedRequests = Readonly<Record<number, Writing>>;

/** Stored like all unsent text, so that they survive the window. */
export const editedRequests = onePer(keptRequests);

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
