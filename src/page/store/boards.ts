import type { Session } from "./session.ts";
import type { Workbench } from "./workbench.ts";

/** The side panel's tab with the session's whiteboard. */
export const BOARD = "whiteboard";

/** The board comes into sight when the agent begins to draw on it. Who closes it is left alone until the next run. */
export function showBoards({ go, host, layout }: Workbench): void {
  const shown = new WeakMap<Session, number | null>();
  host.onShellEvent((event) => {
    const place = go.place.peek();
    if (event.kind !== "whiteboard-changed" || place.tab !== "agent") return;
    const { id, startedAt, status } = place.session;
    if (id.peek() !== event.sessionId || status.peek() !== "running") return;
    if (shown.get(place.session) === startedAt.peek()) return;
    shown.set(place.session, startedAt.peek());
    layout.panel.value = BOARD;
  });
}
