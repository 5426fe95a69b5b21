import { batch, effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { Settings } from "../account/settings.ts";
import type { Layout } from "../kept/layout.ts";
import type { Session } from "../session/session.ts";
import type { Sessions } from "../sessions/sessions.ts";

/** The conversations that stand side by side: as many as the person wants, as far as there are any to show. */
export interface Panes {
  /** Never empty, and no session stands in two of them. */
  readonly sessions: ReadonlySignal<readonly Session[]>;
  /** The one that the keyboard, the sidebar and the side panel go with. */
  readonly focused: ReadonlySignal<Session>;
  /** False while only the focused one fits into the window. */
  readonly fit: Signal<boolean>;
  focus(session: Session): void;
  /** Shows a session: in its pane, in a free one, else in place of the focused one. */
  show(session: Session): void;
  /** Takes a session off the screen; the last pane turns to a new session. */
  close(session: Session): void;
  /** From now on there are so many. */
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
  const close = (session: Session) => {
    const position = shown.peek().indexOf(session);
    if (position < 0) return;
    const others = shown.peek().toSpliced(position, 1);
    batch(() => {
      shown.value = others.length > 0 ? others : [sessions.draft()];
      if (focused.peek() === session) {
        focused.value = shown.peek()[Math.max(0, position - 1)] as Session;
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
      // The side panel makes way, or nothing would be seen of the wish. Beside a new session it only waits to come back.
      const isCovered = !fit.peek() || focused.peek().id.peek() === null;
      if (wanted > before.length && isCovered) layout.panel.value = null;
      // The focused one stays, whatever has to go.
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
