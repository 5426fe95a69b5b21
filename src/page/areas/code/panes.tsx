import { useSignal } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import type { Session } from "../../store/session.ts";
import { useWorkbench, type Workbench } from "../../store/workbench.ts";
import { Icon } from "../../ui/icons.tsx";
import { focusConsole } from "../../ui/regions.ts";
import { ConversationView } from "./conversation-view.tsx";
import { NewSession } from "./new-session/new-session.tsx";
import { texts } from "./texts.ts";
import "./panes.css";

/** Below this width a pane cannot be read; then only the focused one is shown. */
const LEAST_WIDTH = 420;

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
  return (
    <section
      class="pane"
      data-pane={session.draftId}
      // One alone is all that the window holds, and needs no name beside it.
      aria-label={isAlone ? undefined : sessions.metaOf(session)?.title || texts.untitled()}
      aria-current={panes.focused.value === session ? "true" : undefined}
      onFocusIn={take}
      onPointerDown={take}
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

export function ClosePane({ session }: { session: Session }) {
  const workbench = useWorkbench();
  if (workbench.panes.sessions.value.length === 1) return null;
  return (
    <button
      type="button"
      class="button only-icon"
      aria-label={texts.closePane()}
      title={texts.closePane()}
      onClick={() => closePane(workbench, session)}
    >
      <Icon name="cross" />
    </button>
  );
}

/** Takes a conversation off the screen; it goes on all the same. */
export function closePane({ panes }: Workbench, session: Session): void {
  const count = panes.sessions.peek().length;
  if (count === 1) return;
  panes.close(session);
  panes.setCount(count - 1);
  focusPane(panes.focused.peek());
}

export function cyclePane({ panes }: Workbench, { forward }: { forward: boolean }): void {
  const all = panes.sessions.peek();
  const next = all.at((all.indexOf(panes.focused.peek()) + (forward ? 1 : -1)) % all.length);
  if (!next) return;
  panes.focus(next);
  focusPane(next);
}

/** At once: what is typed in the next moment belongs there already. */
function focusPane({ draftId }: Session): void {
  const pane = document.querySelector(`[data-pane="${CSS.escape(draftId)}"]`);
  if (pane) focusConsole(pane);
}
