/*
 * Draws the terminal panel for a session's folder: a row of tabs, the current terminal's screen
 * and, once its program has ended, a notice with a way to go on. The list and the current terminal
 * are shared state taken from the host, so the handlers change that state and the panel redraws
 * from it. A layout effect first brings the state to the session's folder. After that ScreenPlace
 * hands its element to the terminal and decides whether the screen may take the keyboard.
 */
import { useEffect, useLayoutEffect, useRef } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { Mark } from "../../ui/mark.tsx";
import { folderName } from "../../words/folders.ts";
import { isFull, nameOf, type OpenTerminal, type TerminalEnd, type Terminals, terminalsOf } from "./state.ts";
import { texts } from "./texts.ts";
import { typedAhead } from "./typed-ahead.ts";
import "@xterm/xterm/css/xterm.css";
import "../../ui/panel-pieces.css";
import "./terminals.css";

const WRITES = "input, textarea, [contenteditable]";

/** The terminals of the session's folder, one of them visible. */
export default function TerminalPanel({ session }: { session: Session }) {
  const terminals = terminalsOf(useWorkbench().host);
  const folder = session.folder.value;
  const isFirst = useRef(true);
  // Runs before the browser paints, so the switch of folder begins before the previous folder's
  // terminal could be painted for the new session.
  useLayoutEffect(() => {
    // The folder isn't known until the list of sessions has been read.
    if (folder === "") return;
    // Skipped when the current terminal already belongs to the folder, so mounting the panel again
    // keeps the chosen tab. Without a current terminal the comparison is with undefined, and goTo
    // runs.
    if (terminals.current.peek()?.folder !== folder) terminals.goTo(folder);
    // Opening the panel also opens a terminal; changing the session doesn't.
    if (isFirst.current && !terminals.current.peek()) terminals.add(folder);
    // The early return above leaves this true, so a panel mounted before its folder is known still
    // opens its first terminal when the folder arrives.
    isFirst.current = false;
  }, [terminals, folder]);
  const current = terminals.current.value;
  return (
    <div class="terminals">
      {terminals.list.value.length > 0 && <Tabs terminals={terminals} folder={folder} />}
      {current ? (
        <>
          <ScreenPlace key={current} terminals={terminals} terminal={current} />
          <End terminals={terminals} terminal={current} />
        </>
      ) : (
        folder !== "" && (
          <div class="empty">
            <b>{texts.none(folderName(folder))}</b>
            <button type="button" class="button quiet" onClick={() => terminals.add(folder)}>
              {texts.open()}
            </button>
          </div>
        )
      )}
    </div>
  );
}

function Tabs({ terminals, folder }: { terminals: Terminals; folder: string }) {
  const { list, current } = terminals;
  const row = useRoving<HTMLDivElement>();
  return (
    <div class="small-tabs" role="tablist" aria-label={texts.list()} aria-orientation="horizontal" ref={row}>
      {list.value.map((terminal) => {
        const name = nameOf(terminal);
        // The object itself is the identity, here and as the key of the tab and of ScreenPlace.
        const isCurrent = terminal === current.value;
        return (
          <div class="small-tab" key={terminal} role="presentation" data-active={isCurrent}>
            <button
              type="button"
              class="cut"
              role="tab"
              data-stop
              tabIndex={-1}
              aria-selected={isCurrent}
              title={terminal.program.value?.cwd}
              onClick={() => {
                current.value = terminal;
                // A click on the tab that is already current mounts no new ScreenPlace, so its
                // effect doesn't run; this call gives the keyboard to the screen in that case too.
                terminal.screen.focus();
              }}
            >
              {name}
            </button>
            <IconButton icon="cross" name={texts.close(name)} press={() => terminals.close(terminal)} />
          </div>
        );
      })}
      <button
        type="button"
        class="button only-icon"
        aria-label={texts.add()}
        title={isFull(terminals) ? texts.full() : texts.add()}
        disabled={isFull(terminals)}
        onClick={() => terminals.add(folder)}
      >
        <Icon name="plus" />
      </button>
    </div>
  );
}

interface PlaceProps {
  terminals: Terminals;
  terminal: OpenTerminal;
}

function ScreenPlace({ terminals, terminal }: PlaceProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!place.current) return;
    terminals.show(terminal, place.current);
    // Must be read before the screen is focused, because the holder removes itself on blur and its
    // text would be gone. Undefined means there is no holder; an empty string means one is waiting
    // with nothing typed yet.
    const typed = typedAhead();
    // A terminal that appears only because the session changed doesn't take the keyboard.
    const active = document.activeElement;
    const region = active?.closest("[data-region]");
    // Any text field counts as elsewhere, and so does a region that doesn't contain this place.
    // The holder is a textarea too, which is why the next check lets a defined text win over this
    // one.
    const isElsewhere = active?.matches(WRITES) || (region && !region.contains(place.current));
    if (typed === undefined && isElsewhere) return;
    terminal.screen.focus();
    if (typed) terminal.screen.type(typed);
  }, [terminals, terminal]);
  return <div class="screen-place" ref={place} />;
}

/** Tells why the program has ended, with a button to continue. */
function End({ terminals, terminal }: PlaceProps) {
  const end = terminal.end.value;
  // Null until the program has ended. After that a refused terminal is tried again itself, while
  // an ended one is followed by a new terminal in the same folder.
  if (end === null) return null;
  const isRefused = end === "refused";
  return (
    <div class="terminal-end" role="status">
      <Mark state={isRefused ? "failed" : "idle"} />
      <p>{isRefused ? texts.refused() : endText(terminal, end)}</p>
      <button
        type="button"
        class="button quiet"
        onClick={() => (isRefused ? terminals.retry(terminal) : terminals.add(terminal.folder))}
      >
        {isRefused ? texts.again() : texts.another()}
      </button>
    </div>
  );
}

/** The exit code of the local program when it loses the connection to the other machine. */
const LOST = 255;

/**
 * Code 255 means a lost connection only if the program has a remote label; a local program that
 * exits with 255 is told with its code. For a remote one, a signal counts as a lost connection
 * too.
 */
function endText({ program }: OpenTerminal, { exitCode, signal }: TerminalEnd): string {
  const host = program.value?.remote?.label;
  if (host && (signal || exitCode === LOST)) return texts.lost(host);
  return exitCode === 0 ? texts.ended() : texts.endedWith(exitCode);
}
