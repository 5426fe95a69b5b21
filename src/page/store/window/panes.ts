import { batch, effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { Settings } from "../account/settings.ts";
import type { Layout } from "../kept/layout.ts";
import type { Session } from "../session/session.ts";
import type { Sessions } from "../sessions/sessions.ts";

/** The conversations shown side by side, as many as the person wants and as there are. */
export interface Panes {
  /** Never empty, and without duplicates. */
  readonly sessions: ReadonlySignal<readonly Session[]>;
  /** The pane that has the focus, and to which sidebar and side panel belong. */
  readonly focused: ReadonlySignal<Session>;
  /** False when only the focused pane fits into the window. */
  readonly fit: Signal<boolean>;
  focus(session: Session): void;
  /** Shows a session: in its own pane, in a free one, or in place of the focused one. */
  show(session: Session): void;
  /** Removes a session from the screen, or shows `heir` in its place. The last pane shows a new session instead. */
  close(session: Session, heir?: Session): void;
  /** Sets the number of panes. */
  setCount(count: number): void;
}

export function createPanes(sessions: Sessions, layout: Layout, settings: Settings): Panes {
  const count = () => settings.current.peek().agentPanes;
  const open = (sessionId: string) => (sessionId === "" ? sessions.draft() : sessions.open(sessionId));
  const remembered = [...new Set(layout.panes.peek())].slice(0, count()).map(open);
  const start = remembered.length > 0 ? remembered : [sessions.draft()];
  const shown = signal<readonly Session[]>(start);
  const focused = signal(start[layout.focusedPane.peek()] ?? (start[0] as Session));

  effect(() => {
    layout.panes.value = shown.value.map(({ id }) => id.value ?? "");
    layout.focusedPane.value = shown.value.indexOf(focused.value);
  });

  const save = (agentPanes: number) => {
    if (agentPanes !== count()) void settings.save({ agentPanes }).catch(console.error);
  };
  const show = (session: Session) => {
    batch(() => {
      const others = shown.peek();
      if (!others.includes(session)) {
        const position = others.indexOf(focused.peek());
        shown.value = others.length < count() ? [...others, session] : others.with(position, session);
      }
      focused.value = session;
    });
  };
  const close = (session: Session, heir?: Session) => {
    const position = shown.peek().indexOf(session);
    if (position < 0) return;
    const added = heir && !shown.peek().includes(heir) ? [heir] : [];
    const others = shown.peek().toSpliced(position, 1, ...added);
    batch(() => {
      shown.value = others.length > 0 ? others : [sessions.draft()];
      if (focused.peek() === session) {
        focused.value = heir ?? (shown.peek()[Math.max(0, position - 1)] as Session);
      }
    });
  };
  const fit = signal(true);
  return {
    sessions: shown,
    focused,
    fit,
    focus(session) {
      if (shown.peek().includes(session)) focused.value = session;
    },
    show,
    close,
    setCount(wanted) {
      save(wanted);
      const before = shown.peek();
      // Closes the side panel when it would cover the new pane. Beside a new session the panel is hidden anyway, and
      // would come back later.
      const isCovered = !fit.peek() || focused.peek().id.peek() === null;
      if (wanted > before.length && isCovered) layout.panel.value = null;
      // The focused pane always stays.
      const rest = before.filter((session) => session !== focused.peek()).slice(0, wanted - 1);
      const kept = before.filter((session) => session === focused.peek() || rest.includes(session));
      const known = sessions.list.peek().map(({ id }) => id);
      const free = known.filter((id) => !kept.some((session) => session.id.peek() === id));
      const added = free.slice(0, Math.max(0, wanted - kept.length)).map(open);
      const hasRoom = kept.length + added.length < wanted && !kept.includes(sessions.draft());
      shown.value = [...kept, ...added, ...(hasRoom ? [sessions.draft()] : [])];
    },
  };
}
