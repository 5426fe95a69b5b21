/*
 * Holds what the window shows and the trail of visits that back and forward walk along. A new
 * destination goes through `visit`, which extends the trail, while `step` only moves `position`
 * within it. Both end in `show`, and two effects pass the result on to the stored layout and the
 * host.
 */
import { effect, type ReadonlySignal, signal } from "@preact/signals";
import type { Tab } from "../../shared/shortcuts/shell-intent.ts";
import type { Host } from "../host/bridge.ts";
import type { Layout } from "./layout.ts";
import type { Session } from "./session.ts";
import type { Sessions } from "./sessions.ts";

/** What the window shows. */
export type Place = { tab: "agent"; session: Session } | { tab: Exclude<Tab, "agent">; page?: string };

/** A place that was left. Sessions are noted by name: the page lets go of those not seen for long. */
type Visit = Exclude<Place, { tab: "agent" }> | { tab: "agent"; id: Session["id"]; draftId: string };

export interface Go {
  readonly place: ReadonlySignal<Place>;
  toSession(session: Session | string): void;
  /** In `folder`, or where the last choice was. */
  toNewSession(folder?: string): void;
  toTab(tab: Tab, page?: string): void;
  back(): void;
  forward(): void;
}

export function createGo(host: Host, sessions: Sessions, layout: Layout): Go {
  const remembered = layout.openSession.peek();
  const start: Place = { tab: "agent", session: remembered ? sessions.open(remembered) : sessions.draft() };
  const place = signal<Place>(start);
  // Outlives a change to another tab, whose place holds no session, so that `toTab("agent")` can
  // return to it.
  const lastSession = signal(start.session);
  let visited = [visitOf(start)];
  let position = 0;

  // Reading the id as a signal also stores it once a draft gets one, without any navigation.
  effect(() => {
    layout.openSession.value = lastSession.value.id.value;
  });
  // The host tells apart what the person sees from what they have yet to see; it remembers this across reloads.
  effect(() => {
    const sessionId = place.value.tab === "agent" ? place.value.session.id.value : null;
    void host.request("app/shell/visible", { sessionIds: sessionId ? [sessionId] : [] });
  });

  const show = (next: Place) => {
    if (next.tab === "agent") lastSession.value = next.session;
    place.value = next;
  };
  const visit = (next: Place) => {
    if (isSamePlace(next, place.peek())) return;
    // A new visit cuts off what lay ahead: with A, B, C and position 0, going to D leaves A, D and
    // position 1.
    visited = [...visited.slice(0, position + 1), visitOf(next)];
    position = visited.length - 1;
    show(next);
  };
  const step = (by: number) => {
    // Before the first visit or after the last this is undefined, and the window stays where it
    // is.
    const next = visited[position + by];
    if (!next) return;
    position += by;
    show(next.tab === "agent" ? { tab: "agent", session: sessionOf(next) } : next);
  };
  // A draft may have got its id since it was left, so the id is read only now. One still without
  // an id is looked up by its draft id, or replaced by a draft if it is gone.
  const sessionOf = ({ id, draftId }: Extract<Visit, { tab: "agent" }>) =>
    id.peek() === null ? (sessions.byKey(draftId) ?? sessions.draft()) : sessions.open(id.peek() ?? "");

  return {
    place,
    toSession: (session) =>
      visit({ tab: "agent", session: typeof session === "string" ? sessions.open(session) : session }),
    toNewSession(folder) {
      const session = sessions.draft();
      if (folder !== undefined) session.folder.value = folder;
      visit({ tab: "agent", session });
    },
    toTab: (tab, page) =>
      visit(
        tab === "agent" ? { tab, session: lastSession.peek() } : { tab, ...(page !== undefined && { page }) },
      ),
    back: () => step(-1),
    forward: () => step(1),
  };
}

function visitOf(place: Place): Visit {
  if (place.tab !== "agent") return place;
  // Keeps the signal `id`, not its present value, for `sessionOf` to read later.
  const { id, draftId } = place.session;
  return { tab: "agent", id, draftId };
}

function isSamePlace(one: Place, other: Place): boolean {
  if (one.tab === "agent") return other.tab === "agent" && one.session === other.session;
  return other.tab === one.tab && one.page === other.page;
}
