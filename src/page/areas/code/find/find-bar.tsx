/*
 * Searches the open conversation and steps through its matches. What is wanted is in
 * `session.search`, which typing or code elsewhere may set; the match being shown is in
 * `session.found`, and the bar itself keeps the list of matches and the place in it. A change of
 * the query plans a search after a short pause, and stepping searches anew before it moves.
 * Outputs that were left out are fetched meanwhile and counted in when they arrive.
 */
import { effect, useSignal, useSignalEffect } from "@preact/signals";
import { useLayoutEffect, useMemo, useRef } from "preact/hooks";
import { isLeftOut } from "../../../store/session/outputs.ts";
import type { Found, Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { Icon } from "../../../ui/icons.tsx";
import { chordText, isChord, isMac } from "../../../ui/keyboard/chords.ts";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { openOverlays } from "../../../ui/surfaces/overlays.ts";
import { createSearch, placeOfHit } from "./search.ts";
import { texts } from "./texts.ts";
import "./find.css";

const NEXT = "CmdOrCtrl+G";
const PREVIOUS = "CmdOrCtrl+Shift+G";
/** After this pause in typing the first match is shown. */
const LOOK_AFTER_MS = 120;

/**
 * While `session.search` is null the inner component is unmounted, which removes its key listener,
 * timer and list of matches.
 */
export function FindBar({ session }: { session: Session }) {
  return session.search.value && <OpenFindBar session={session} />;
}

function OpenFindBar({ session }: { session: Session }) {
  const { panes, sessions } = useWorkbench();
  const field = useRef<HTMLInputElement>(null);
  const search = useMemo(createSearch, []);
  const found = useSignal<readonly Found[]>([]);
  const place = useSignal(-1);
  /** The search that is to run after a pause in typing. */
  const begin = useRef<(() => void) | null>(null);

  // An index of -1 stands for no match: nothing is found there, so `session.found` becomes null.
  const show = (index: number) => {
    place.value = index;
    session.found.value = found.peek()[index] ?? null;
  };
  const look = () => {
    const query = session.search.peek()?.query ?? "";
    found.value = search(session.turns.peek(), query, session.folder.peek());
  };
  /** Searches again, to include what was said since the last step. */
  const step = (by: number) => {
    // Enter right after typing runs the waiting search and shows its match, instead of stepping on
    // from the matches of the old query.
    if (begin.current) return begin.current();
    const current = session.found.peek();
    look();
    const all = found.peek();
    // The new search may return other objects for the same matches, so they are compared by item,
    // turn and number. For a match in the request itself `item` is undefined on both sides, and
    // the turn decides.
    const isCurrent = (one: Found) => one.item === current?.item && one.turn === current?.turn;
    const index = all.findIndex((one) => isCurrent(one) && one.nth === current?.nth);
    // Wraps around at both ends: of 5 matches, 1 after index 4 gives 5 % 5 = 0, and 1 before index
    // 0 gives 4 % 5 = 4. A step of 0 stays on the present match. The empty list is handled first,
    // since % 0 gives NaN.
    show(all.length === 0 ? -1 : (index + by + all.length) % all.length);
  };
  const close = () => {
    session.search.value = null;
    session.found.value = null;
    focusConsole();
  };

  // Focuses at once, so that the next key press already arrives here.
  useLayoutEffect(() => {
    // The field has no `value` prop. This effect copies in a query set elsewhere; one typed here
    // already equals the text and is left alone.
    const element = field.current;
    const stop = effect(() => {
      const { query } = session.search.value ?? { query: "" };
      if (element && element.value !== query) element.value = query;
    });
    element?.focus();
    return stop;
  }, [session]);
  useSignalEffect(() => {
    const wish = session.search.value;
    // The history of a newly opened session arrives later.
    const isRead = session.history.value !== "unread" && session.history.value !== "reading";
    // The wish stays in `session.search`, and since the history was read above as a signal, this
    // runs again once it has arrived.
    if (!wish || !isRead) return;
    // The search was opened together with the session, whose console has taken the focus since.
    if (wish.hit) field.current?.focus();
    // Clears itself before searching, so the timer finds nothing left to do when Enter was faster.
    begin.current = () => {
      begin.current = null;
      look();
      const all = found.peek();
      show(wish.hit ? placeOfHit(all, wish.hit) : nextPlace(all, session));
    };
    // Every change of the query clears the timer before, so a word typed quickly is searched once,
    // 120 ms after its last letter. A given hit needs no pause.
    const timer = setTimeout(() => begin.current?.(), wish.hit ? 0 : LOOK_AFTER_MS);
    return () => clearTimeout(timer);
  });
  // The host may need long for the outputs that are missing, so what is there is searched before they arrive.
  useSignalEffect(() => {
    // The items are read with `peek`, so this runs again when the list of turns changes, not with
    // each new item.
    const missing = session.turns.value.flatMap((turn) => turn.items.peek().filter(isLeftOut));
    if (missing.length === 0) return;
    void sessions.readOutputs(session, missing).then(() => {
      // By now the bar may be closed, or a search may be waiting that will include the outputs
      // anyway. Otherwise the matches are counted again and the present one is kept.
      if (session.search.peek() && !begin.current) step(0);
    });
  });
  useLayoutEffect(() => {
    const onMac = isMac();
    const onKey = (event: KeyboardEvent) => {
      // Each pane with an open bar listens on the window, so just the focused one may answer. Keys
      // that belong to an input method are left to it.
      if (event.isComposing || panes.focused.peek() !== session) return;
      // An open menu or dialog gets Escape first; the bar closes with the next one.
      if (event.key === "Escape" && openOverlays().length === 0) return close();
      const by = isChord(event, NEXT, onMac) ? 1 : isChord(event, PREVIOUS, onMac) ? -1 : 0;
      if (by === 0) return;
      event.preventDefault();
      step(by);
    };
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [session]);

  const all = found.value.length;
  const isAsked = (session.search.value?.query ?? "").trim() !== "";
  return (
    <search class="find">
      <Icon name="search" />
      <input
        ref={field}
        type="text"
        data-find
        aria-label={texts.find()}
        placeholder={texts.find()}
        onInput={(event) => {
          // Leaves out `hit`, so typing on from a given hit goes by `nextPlace`.
          session.search.value = { query: event.currentTarget.value };
        }}
        onKeyDown={(event) => {
          if (event.isComposing || event.key !== "Enter") return;
          event.preventDefault();
          step(event.shiftKey ? -1 : 1);
        }}
      />
      <span class="number faint" role="status">
        {isAsked && (all === 0 ? texts.nothing() : texts.place(place.value + 1, all))}
      </span>
      <Step name={texts.previous()} chord={PREVIOUS} icon="up" act={() => step(-1)} disabled={all === 0} />
      <Step name={texts.next()} chord={NEXT} icon="down" act={() => step(1)} disabled={all === 0} />
      <Step name={texts.close()} chord="Escape" icon="cross" act={close} />
    </search>
  );
}

/** The match to show: while typing on, the present one or the next; otherwise the newest. */
function nextPlace(all: readonly Found[], session: Session): number {
  const current = session.found.peek();
  const turns = session.turns.peek();
  // Without a present match this is past the last turn, so nothing qualifies below and the last
  // match is taken. With no matches at all that gives -1, which `show` understands.
  const from = current ? turns.indexOf(current.turn) : turns.length;
  const next = all.findIndex(({ turn }) => turns.indexOf(turn) >= from);
  return next < 0 ? all.length - 1 : next;
}

interface StepProps {
  name: string;
  chord: string;
  icon: "up" | "down" | "cross";
  act: () => void;
  disabled?: boolean;
}

/**
 * The chord is merely named in the tooltip; the bar's listener on the window handles the keys.
 */
const Step = ({ name, chord, icon, act, disabled = false }: StepProps) => (
  <button
    type="button"
    class="button only-icon"
    aria-label={name}
    title={`${name} (${chordText(chord)})`}
    disabled={disabled}
    onClick={act}
  >
    <Icon name={icon} />
  </button>
);
