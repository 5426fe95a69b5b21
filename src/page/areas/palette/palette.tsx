/*
 * Shows a modal with a search field and one list of actions, sessions, text hits and chats. Typing
 * changes `typed`, from which `entriesFor` works out the list at once, while an effect asks the
 * host for text matches after a pause and adds them when they arrive. The choice is stored as an
 * entry's key and turned into a position at each render, so it follows its entry when the list
 * shifts. Keyboard and pointer both end in `run`, which closes the palette before acting.
 */
import { useComputed, useSignal, useSignalEffect } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useId, useLayoutEffect, useRef } from "preact/hooks";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { SessionSearchResult } from "../../../shared/sessions/session-search.ts";
import { shellCopy } from "../../language.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { minuteClock } from "../../ui/clock.ts";
import { Icon } from "../../ui/icons.tsx";
import { chordText } from "../../ui/keyboard/chords.ts";
import { Mark } from "../../ui/mark.tsx";
import { useModal } from "../../ui/surfaces/dialog.tsx";
import { chatTitle } from "../../words/chats.ts";
import { folderName } from "../../words/folders.ts";
import { agoText } from "../../words/times.ts";
import { actionsOf } from "./actions.ts";
import { type Entry, entriesFor } from "./entries.ts";
import { texts } from "./texts.ts";
import "./palette.css";

/** Texts of sessions are only searched after a pause in typing. */
const SEARCH_AFTER_MS = 120;
/**
 * Counted after trimming. Below this length the host isn't asked, and earlier hits are cleared.
 */
const SHORTEST_SEARCH = 2;
const MOST_HITS = 20;
const CURRENT_SESSIONS = 6;

/** Finds an action, a session, or a text in a session. */
export function Palette({ close }: { close: () => void }) {
  const workbench = useWorkbench();
  const { chats, go, host, sessions } = workbench;
  const dialog = useModal({ closesBeside: true });
  const listId = useId();
  const typed = useSignal("");
  /** The key of the entry to which the person went: the list changes while sessions work and searches answer. */
  const chosen = useSignal("");
  const hits = useSignal<readonly SessionSearchResult[]>([]);
  const chatHits = useSignal<readonly SessionSearchResult[]>([]);
  /** The text for which all conversations have been searched. */
  const searched = useSignal("");

  // Subscribes to `typed` alone: the later reads use `peek`, and the hits are only written. The
  // effect therefore starts again when the text changes, not when results arrive.
  useSignalEffect(() => {
    const query = typed.value.trim();
    if (query.length < SHORTEST_SEARCH) {
      hits.value = [];
      chatHits.value = [];
      return;
    }
    const search = (method: "sessions/search" | "app/chat/search", found: typeof hits) => {
      const show = (results: readonly SessionSearchResult[]) => {
        // A request already sent isn't cancelled by further typing, so its answer counts only if
        // the field still holds the same query. Otherwise a slow answer for "fr" could replace the
        // hits for "freight".
        if (typed.peek().trim() === query) found.value = results;
      };
      // A failed search counts as one without results. It never rejects, so the other search still
      // shows its hits and `searched` is still set.
      return host.request(method, { query, deep: true, limit: MOST_HITS }).then(
        ({ results }) => show(results),
        () => show([]),
      );
    };
    const timer = setTimeout(async () => {
      await Promise.all([search("sessions/search", hits), search("app/chat/search", chatHits)]);
      // Set only after both searches have ended, since "no results" may be shown from then on.
      if (typed.peek().trim() === query) searched.value = query;
    }, SEARCH_AFTER_MS);
    // Runs before the next effect and when the palette goes away, so only a pause in typing lets
    // the timer fire.
    return () => clearTimeout(timer);
  });

  const entries = useComputed(() => {
    const all = [...sessions.list.value, ...sessions.archived.value];
    // These rows give the order for an empty field. One whose session is in neither list is
    // dropped, since an entry needs its full `SessionMeta`.
    const rows = sessions.now.value.sessions.slice(0, CURRENT_SESSIONS);
    return entriesFor(typed.value, {
      actions: actionsOf(workbench),
      sessions: all,
      current: rows.flatMap(({ id }) => all.find((meta) => meta.id === id) ?? []),
      hits: hits.value,
      chats: chatHits.value,
    });
  });
  const query = typed.value.trim();
  const isSearching = query.length >= SHORTEST_SEARCH && searched.value !== query;
  const found = entries.value.findIndex((entry) => keyOf(entry) === chosen.value);
  // With no choice, or one that has left the list, `found` is -1 and becomes 0, the first entry.
  // For an empty list the upper bound is -1, which means that no row is active.
  const position = Math.min(Math.max(found, 0), entries.value.length - 1);

  const run = (entry: Entry | undefined) => {
    if (!entry) return;
    // Comes before the action, which may open a dialog of its own that a later close could take
    // away.
    close();
    if (entry.kind === "action") return entry.action.act();
    if (entry.kind === "chat") {
      const { sessionId, messageId } = entry.hit;
      // The message id may be an empty string, which `||` turns into null, so no message is
      // targeted.
      chats.open(sessionId).target.value = messageId || null;
      return go.toTab("chat", sessionId);
    }
    go.toSession(entry.meta.id);
    // Looked up after going there, and it may be missing. Only a text hit hands its query on, so
    // that the session can show the match.
    const session = sessions.byKey(entry.meta.id);
    if (session && entry.kind === "hit")
      session.search.value = { query: typed.peek().trim(), hit: entry.hit };
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it and must not run or
    // move anything.
    if (event.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Wraps at both ends: from the last of 5 entries, 5 % 5 is 0, and from the first, -1 % 5 stays
    // -1, which `at` reads as the last. In an empty list nothing is found.
    const next = step && entries.value.at((position + step) % entries.value.length);
    if (next) chosen.value = keyOf(next);
    else if (event.key === "Enter") run(entries.value[position]);
    else return;
    // Reached only for handled keys, so the arrows don't also move the text cursor; other keys
    // returned above.
    event.preventDefault();
  };
  return (
    <dialog
      ref={dialog}
      class="palette"
      aria-label={shellCopy.palettePanelAccessibilityLabel()}
      onClose={close}
    >
      <label>
        <Icon name="search" />
        <input
          type="text"
          role="combobox"
          aria-expanded="true"
          aria-autocomplete="list"
          aria-controls={listId}
          aria-activedescendant={position >= 0 ? `${listId}-${position}` : undefined}
          aria-label={shellCopy.paletteAccessibilityLabel()}
          placeholder={shellCopy.paletteAccessibilityLabel()}
          onInput={(event) => {
            typed.value = event.currentTarget.value;
            // A new text brings a new ranking, so the choice goes back to the first entry.
            chosen.value = "";
          }}
          onKeyDown={onKeyDown}
        />
      </label>
      <div id={listId} role="listbox" aria-label={shellCopy.palettePanelAccessibilityLabel()}>
        {entries.value.map((entry, index) => (
          <Row
            key={keyOf(entry)}
            id={`${listId}-${index}`}
            isChosen={index === position}
            choose={() => {
              chosen.value = keyOf(entry);
            }}
            run={() => run(entry)}
          >
            <EntryRow entry={entry} />
          </Row>
        ))}
        {entries.value.length === 0 && isSearching && <p>{texts.searching()}</p>}
        {entries.value.length === 0 && !isSearching && (
          <p>
            {shellCopy.paletteNoResults()}
            <span>{shellCopy.paletteNoResultsHint()}</span>
          </p>
        )}
      </div>
      <footer aria-hidden="true">
        <span>
          {shellCopy.paletteHintNavigateKey} {shellCopy.paletteHintNavigate()}
        </span>
        <span>
          {shellCopy.paletteHintRunKey} {shellCopy.paletteHintRun()}
        </span>
        <span>
          {shellCopy.paletteHintCloseKey} {shellCopy.paletteHintClose()}
        </span>
      </footer>
      <p class="hidden-text" role="status">
        {typed.value && !isSearching && shellCopy.paletteResults(entries.value.length)}
      </p>
    </dialog>
  );
}

function keyOf(entry: Entry): string {
  // The kind is part of the key because a session can be listed twice, once by its name and once
  // as a hit.
  if (entry.kind === "action") return `action ${entry.action.label}`;
  return `${entry.kind} ${entry.kind === "chat" ? entry.hit.sessionId : entry.meta.id}`;
}

interface RowProps {
  id: string;
  isChosen: boolean;
  choose: () => void;
  run: () => void;
  children: ComponentChildren;
}

function Row({ id, isChosen, choose, run, children }: RowProps) {
  const row = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // "nearest" scrolls just as far as needed and leaves a row that is already in full view where
    // it is.
    if (isChosen) row.current?.scrollIntoView({ block: "nearest" });
  }, [isChosen]);
  return (
    <div
      ref={row}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={isChosen}
      // Not `onPointerEnter`, which also fires when the list moves below a resting pointer.
      onPointerMove={choose}
      onPointerDown={(event) => event.preventDefault()}
      onPointerUp={run}
    >
      {children}
    </div>
  );
}

function EntryRow({ entry }: { entry: Entry }) {
  if (entry.kind === "chat") {
    // A chat has no `SessionMeta` here, so the row is drawn from the hit alone. One found only by
    // its title has no matches, and then no snippet is shown.
    const { title, at, matches } = entry.hit;
    return (
      <>
        <Mark state="idle" />
        <span class="cut">{chatTitle(title)}</span>
        <span class="faint cut">
          {shellCopy.sessionLine(shellCopy.modeChatTitle(), agoText(at, minuteClock.value))}
        </span>
        {matches > 0 && <Said hit={entry.hit} />}
      </>
    );
  }
  if (entry.kind !== "action") {
    return (
      <>
        <SessionLine meta={entry.meta} />
        {entry.kind === "hit" && <Said hit={entry.hit} />}
      </>
    );
  }
  const { icon, label, detail, chord } = entry.action;
  return (
    <>
      <Icon name={icon} />
      <span class="cut">{label}</span>
      {chord ? <kbd>{chordText(chord)}</kbd> : <span class="faint cut">{detail}</span>}
    </>
  );
}

function SessionLine({ meta }: { meta: SessionMeta }) {
  const { sessions } = useWorkbench();
  // The list of current sessions knows the live state, which `meta` may not show. A session
  // missing from it counts as idle.
  const row = sessions.now.value.sessions.find(({ id }) => id === meta.id);
  const state = row?.state ?? "idle";
  const isCurrent = state === "running" || state === "waiting";
  // Archived sessions show that word instead of a time. Reading `minuteClock` renders the row
  // again as time passes, so "ago" stays right.
  const when = meta.archived ? texts.archived() : agoText(meta.updatedAt, minuteClock.value);
  return (
    <>
      <Mark state={state === "running" ? "runs" : state === "waiting" ? "waits" : "idle"} />
      <span class="cut">{meta.title}</span>
      <span class="faint cut">
        {shellCopy.sessionLine(folderName(meta.cwd), isCurrent && row ? row.label : when)}
      </span>
    </>
  );
}

/** The text around a match, with the match marked. */
function Said({ hit: { snippet, offset, length } }: { hit: SessionSearchResult }) {
  // `offset` and `length` count within the snippet, not the whole message. With offset 0 and
  // length 7, "freight" is marked whole and the pieces around it are empty.
  return (
    <small class="cut">
      {snippet.slice(0, offset)}
      <mark>{snippet.slice(offset, offset + length)}</mark>
      {snippet.slice(offset + length)}
    </small>
  );
}
