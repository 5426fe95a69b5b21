import type { Host } from "../../host/bridge.ts";
import type { Layout } from "../kept/layout.ts";
import type { Session } from "../session/session.ts";
import type { Sessions } from "../sessions/sessions.ts";
import type { Go } from "./go.ts";

/** The side panel's tab for the session's whiteboard. */
export const BOARD = "whiteboard";
/** The side panel's tab for web pages. */
export const BROWSER = "browser";

interface Parts {
  go: Go;
  host: Host;
  layout: Layout;
  sessions: Sessions;
}

/**
 * Whether the person may be writing in the open panel, such as a password in the terminal. What they type on would
 * become a request if another panel took its place. A web page has the keyboard outside of this document.
 */
function mayWriteIn(panel: string | null): boolean {
  if (panel === null) return false;
  const isInPanel = document.activeElement?.matches(".panel :is(input, textarea)");
  return isInPanel || (panel === BROWSER && !document.hasFocus());
}

/**
 * Opens the panel that the agent begins to use: the board on which it draws, or the page on which it wants to act. If
 * the person closes it, it stays closed until the next run. While they write in another one, that stays.
 */
export function showAgentPanels({ go, host, layout, sessions }: Parts): void {
  const shown = { [BOARD]: new WeakMap<Session, number | null>(), [BROWSER]: new WeakMap() };
  const show = (panel: keyof typeof shown, session: Session | undefined) => {
    const place = go.place.peek();
    if (!session || place.tab !== "agent" || place.session !== session) return;
    const { startedAt, status } = session;
    if (status.peek() !== "running" || shown[panel].get(session) === startedAt.peek()) return;
    if (layout.panel.peek() !== panel && mayWriteIn(layout.panel.peek())) return;
    shown[panel].set(session, startedAt.peek());
    layout.panel.value = panel;
  };
  host.onShellEvent((event) => {
    if (event.kind === "whiteboard-changed") show(BOARD, sessions.byKey(event.sessionId));
  });
  host.onPush((push) => {
    if (push.kind !== "agent-event" || push.event.type !== "tool-start") return;
    if (push.event.name === "browser_use") show(BROWSER, sessions.byKey(push.key));
  });
}
