/*
 * Draws the panel of the menu bar from one snapshot of the sessions, which the host sends first as
 * an answer and then as events. Each snapshot replaces the last one whole, so nothing is merged
 * here. After a snapshot is drawn, the panel's height goes back to the host. Clicks change nothing
 * locally either: they send the host an intent or ask it to activate the app.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { MENU_BAR_LIMIT } from "../../../shared/activity-texts/activity-lines.ts";
import type { ActivityState, MenuBarRow, MenuBarSnapshot } from "../../../shared/protocol/shell-protocol.ts";
import type { Host } from "../../host/bridge.ts";
import { shellCopy } from "../../language.ts";
import { secondClock } from "../../ui/clock.ts";
import { Icon } from "../../ui/icons.tsx";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { Mark, type MarkState } from "../../ui/mark.tsx";
import { folderName } from "../../words/folders.ts";
import { elapsedText } from "../../words/times.ts";
import "./menubar.css";

/**
 * Typed as a full Record, so a new activity state fails to compile until it has a mark. A finished
 * session looks idle here; `Row` makes the exception for unseen ones.
 */
const MARKS: Record<ActivityState, MarkState> = {
  waiting: "waits",
  running: "runs",
  failed: "failed",
  finished: "idle",
  idle: "idle",
};

/** The most urgent sessions, and buttons that open the workbench. */
export function MenuBar({ host }: { host: Host }) {
  const [snapshot, setSnapshot] = useState<MenuBarSnapshot | null>(null);
  const surface = useRef<HTMLElement>(null);
  // The buttons in the rows have `tabIndex={-1}` and `data-stop`, so reaching them by keyboard
  // depends on this ref staying on the list around them.
  const list = useRoving<HTMLUListElement>();
  useEffect(() => {
    // The listener is set before the request that starts the watching, so an event sent straight
    // after it finds a handler.
    host.onShellEvent((event) => {
      if (event.kind === "sessions") setSnapshot(event.snapshot);
    });
    void host
      .request("app/shell/sessions", { watch: true, limit: MENU_BAR_LIMIT })
      .then((answer) => setSnapshot(answer.snapshot));
  }, [host]);
  // Runs again for each snapshot, because the number of rows and the optional lines change the
  // height. It measures after the DOM is updated; before the first snapshot there is no element to
  // measure.
  useLayoutEffect(() => {
    if (!snapshot || !surface.current) return;
    const { offsetHeight: height } = surface.current;
    void host.request("app/shell/panelHeight", { height, pageWidth: window.innerWidth });
  }, [host, snapshot]);
  if (!snapshot) return null;
  const { sessions, total, running } = snapshot;
  // `total` also counts sessions left out of the list: a total of 9 with 6 rows gives 3 for the
  // overflow line, and 0 hides that line.
  const hidden = total - sessions.length;
  return (
    <main class="menu-bar" ref={surface} aria-label={shellCopy.menuBarShowPanel()}>
      <header>
        <h1>{shellCopy.sessions()}</h1>
        {running > 0 && <span class="faint">{shellCopy.runningCount(running)}</span>}
      </header>
      {sessions.length === 0 && (
        <div class="nothing">
          <b>{shellCopy.menuBarEmptyTitle()}</b>
          <p>{shellCopy.menuBarEmptyDetail()}</p>
        </div>
      )}
      <ul ref={list}>
        {sessions.map((row) => (
          <Row key={row.id} row={row} host={host} />
        ))}
      </ul>
      {hidden > 0 && <p class="faint overflow">{shellCopy.menuBarOverflow(hidden)}</p>}
      <footer>
        <button
          type="button"
          class="button"
          title={shellCopy.menuBarNewSessionHelp()}
          onClick={() => void host.request("app/shell/intent", { intent: { kind: "newSession" } })}
        >
          <Icon name="plus" />
          {shellCopy.menuBarNewSession()}
        </button>
        <span class="grow" />
        <button
          type="button"
          class="button"
          title={shellCopy.menuBarOpenAppHelp()}
          onClick={() => void host.request("app/shell/activate")}
        >
          {shellCopy.menuBarOpenApp()}
        </button>
      </footer>
    </main>
  );
}

function Row({ row, host }: { row: MenuBarRow; host: Host }) {
  const { id, title, cwd, state, label, receipt, startedAt, unseen } = row;
  // Only live sessions show elapsed time, and only with a start time; the check against null lets
  // a start of 0 through.
  const isLive = state === "running" || state === "waiting";
  // The mark is also the row's CSS class, so the stylesheet depends on these words. An unseen
  // session that failed keeps "failed", since only "finished" is replaced.
  const mark = unseen && state === "finished" ? "unseen" : MARKS[state];
  const folder = folderName(cwd);
  const detail = receipt ? shellCopy.sessionStatus(label, receipt) : label;
  return (
    <li>
      <button
        type="button"
        class={`row ${mark}`}
        data-stop
        tabIndex={-1}
        title={unseen ? shellCopy.menuBarUnseen() : shellCopy.menuBarSessionHelp(cwd)}
        onClick={() =>
          void host.request("app/shell/intent", { intent: { kind: "openSession", sessionId: id } })
        }
      >
        <Mark state={mark} />
        <span class="cut">{title}</span>
        {isLive && startedAt !== null && (
          <span class="number">{elapsedText(secondClock.value - startedAt)}</span>
        )}
        <small class="cut">{state === "idle" ? shellCopy.sessionLine(folder, detail) : detail}</small>
      </button>
    </li>
  );
}
