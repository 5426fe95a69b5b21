import { useSignal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { ClosePane } from "./close-pane.tsx";
import { ConversationView } from "./conversation-view.tsx";
import { NewSession } from "./new-session/new-session.tsx";
import { texts } from "./texts.ts";
import "./panes.css";

/** In panes narrower than this text is hard to read, so only the focused one is shown. */
const LEAST_WIDTH = 420;

/** Smaller panes have narrower margins and rows. */
const [NARROW, LOW] = [760, 660];

/** One to four conversations side by side. */
export function PaneGrid() {
  const { panes } = useWorkbench();
  const grid = useRef<HTMLDivElement>(null);
  const sessions = panes.sessions.value;
  const columns = useSignal(1);
  const isGrid = sessions.length > 1 && panes.fit.value;
  useLayoutEffect(() => {
    const element = grid.current;
    if (!element) return;
    const measure = () => {
      columns.value = Math.floor(element.clientWidth / LEAST_WIDTH);
      panes.fit.value = columns.value > 1;
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [panes, columns]);
  return (
    <div
      class={`panes${isGrid ? ` of-${sessions.length}` : ""}${columns.value > 2 ? " wide" : ""}`}
      ref={grid}
    >
      {(isGrid ? sessions : [panes.focused.value]).map((session) => (
        <Pane key={session} session={session} isAlone={!isGrid} />
      ))}
    </div>
  );
}

function Pane({ session, isAlone }: { session: Session; isAlone: boolean }) {
  const { panes, sessions } = useWorkbench();
  const isNew = session.id.value === null && session.turns.value.length === 0;
  const take = () => panes.focus(session);
  const isPressed = useRef(false);
  /** The side panel may come with the focus and move the pane, so what was pressed gets its click first. */
  const takeAfterPress = () => {
    const over = new AbortController();
    const release = () => {
      over.abort();
      isPressed.current = false;
      take();
    };
    isPressed.current = true;
    for (const end of ["pointerup", "pointercancel"]) addEventListener(end, release, { signal: over.signal });
  };
  const pane = useRef<HTMLElement>(null);
  // Classes instead of container queries, with which the styles of the whole pane would be computed again for each
  // new word.
  useLayoutEffect(() => {
    const element = pane.current;
    if (!element) return;
    const measure = () => {
      element.classList.toggle("narrow", element.clientWidth < NARROW);
      element.classList.toggle("low", element.clientHeight < LOW);
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, []);
  return (
    <section
      ref={pane}
      class="pane"
      data-pane={session.draftId}
      // A single pane needs no name.
      aria-label={isAlone ? undefined : sessions.metaOf(session)?.title || texts.untitled()}
      aria-current={panes.focused.value === session ? "true" : undefined}
      onFocusIn={() => isPressed.current || take()}
      onPointerDown={({ button }) => (button === 0 ? takeAfterPress() : take())}
    >
      {isNew ? (
        <>
          <header class="bar">
            <h1>{texts.untitled()}</h1>
            <span class="grow" />
            <ClosePane session={session} />
          </header>
          <NewSession session={session} />
        </>
      ) : (
        <ConversationView session={session} />
      )}
    </section>
  );
}
