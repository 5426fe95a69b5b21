import { batch, computed, effect, type ReadonlySignal, signal } from "@preact/signals";
import type { Tab } from "../../../shared/shortcuts/shell-intent.ts";
import type { Host } from "../../host/bridge.ts";
import type { Session } from "../session/session.ts";
import type { Sessions } from "../sessions/sessions.ts";
import type { Panes } from "./panes.ts";

/** The content of the window; with several panes, the focused one. */
type Place = { tab: "agent"; session: Session } | { tab: Exclude<Tab, "agent">; page?: string };

/** An earlier place. Sessions are stored by id, since the page removes those that were not opened for long. */
type Visit = Exclude<Place, { tab: "agent" }> | { tab: "agent"; id: Session["id"]; draftId: string };

export interface Go {
  readonly place: ReadonlySignal<Place>;
  toSession(session: Session | string): void;
  /** Opens a new session in `folder`, or in the one chosen last. */
  toNewSession(folder?: string): void;
  toTab(tab: Tab, page?: string): void;
  /** The tab from which the settings were opened. */
  readonly home: ReadonlySignal<"agent" | "chat">;
  /** Returns to the conversation that was visible in that tab. */
  toHome(): void;
  back(): void;
  forward(): void;
}

export function createGo(host: Host, sessions: Sessions, panes: Panes): Go {
  const elsewhere = signal<Exclude<Place, { tab: "agent" }> | null>(null);
  const place = computed<Place>(() => elsewhere.value ?? { tab: "agent", session: panes.focused.value });
  const chat = signal<Place | null>(null);
  let visited = [visitOf(place.peek())];
  let position = 0;

  // Tells the host which sessions the person sees, since it marks the others as unseen; it remembers this after a
  // reload.
  effect(() => {
    const seen = panes.fit.value ? panes.sessions.value : [panes.focused.value];
    const sessionIds = elsewhere.value ? [] : seen.flatMap(({ id }) => id.value ?? []);
    void host.request("app/shell/visible", { sessionIds });
  });
  effect(() => {
    const now = place.value;
    if (now.tab !== "settings") chat.value = now.tab === "chat" ? now : null;
  });
  // Changing to another pane does not add a place to go back to.
  effect(() => {
    visited[position] = visitOf(place.value);
  });

  const show = (next: Place) =>
    batch(() => {
      if (next.tab === "agent") panes.show(next.session);
      elsewhere.value = next.tab === "agent" ? null : next;
    });
  const visit = (next: Place) => {
    if (isSamePlace(next, place.peek())) return;
    visited = [...visited.slice(0, position + 1), visitOf(next)];
    position = visited.length - 1;
    show(next);
  };
  const step = (by: number) => {
    const next = visited[position + by];
    if (!next) return;
    position += by;
    show(next.tab === "agent" ? { tab: "agent", session: sessionOf(next) } : next);
  };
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
        tab === "agent"
          ? { tab, session: panes.focused.peek() }
          : { tab, ...(page !== undefined && { page }) },
      ),
    home: computed(() => (chat.value ? "chat" : "agent")),
    toHome: () => visit(chat.peek() ?? { tab: "agent", session: panes.focused.peek() }),
    back: () => step(-1),
    forward: () => step(1),
  };
}

function visitOf(place: Place): Visit {
  if (place.tab !== "agent") return place;
  const { id, draftId } = place.session;
  return { tab: "agent", id, draftId };
}

function isSamePlace(one: Place, other: Place): boolean {
  if (one.tab === "agent") return other.tab === "agent" && one.session === other.session;
  return other.tab === one.tab && one.page === other.page;
}
