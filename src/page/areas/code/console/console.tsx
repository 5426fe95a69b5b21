import { effect, useComputed, useSignal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useId, useLayoutEffect, useRef } from "preact/hooks";
import { CLOUD_FOLDER, isElsewhere } from "../../../../shared/places/place.ts";
import { NotKept } from "../../../pieces/not-kept.tsx";
import type { StartOptions } from "../../../store/conversation/starting.ts";
import { nextMode, type Session } from "../../../store/session/session.ts";
import { consoleToolsOf, useWorkbench } from "../../../store/workbench.ts";
import { hasContent } from "../../../store/writing/writing.ts";
import { IconButton } from "../../../ui/icon-button.tsx";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { FilePicker } from "../../../ui/writing/file-picker.tsx";
import { pastedFiles, useFileDrop } from "../../../ui/writing/file-sources.ts";
import { insertText } from "../../../ui/writing/insert-text.ts";
import { sendsWith } from "../../../ui/writing/send-key.ts";
import { AttachedFiles } from "../attachments/attached-files.tsx";
import { texts as attachmentTexts } from "../attachments/texts.ts";
import { Choices } from "./choices.tsx";
import { complete, isNamed, type Suggestion, type Trigger, triggerAt } from "./completion.ts";
import { FollowUps } from "./follow-ups.tsx";
import { SuggestionList } from "./suggestion-list.tsx";
import { suggestionsFor } from "./suggestions.ts";
import { texts } from "./texts.ts";
import "../../../ui/writing/console.css";
import "./console.css";

/** Suggestions are only looked up after a pause in typing. */
const LOOK_UP_AFTER_MS = 80;
const NO_SUGGESTIONS: readonly Suggestion[] = [];

const startIn = (folder: string) =>
  folder === CLOUD_FOLDER ? "startInCloud" : isElsewhere(folder) ? "startOnHost" : "start";

interface ConsoleProps {
  session: Session;
  /** The content above the text field: the run's state, or the choices for a new session. */
  children: ComponentChildren;
  /** Set for a session that does not exist yet. */
  git?: () => StartOptions["git"];
  /** The text can't be sent yet. */
  waits?: boolean;
}

export function Console({ session, children, git, waits = false }: ConsoleProps) {
  const workbench = useWorkbench();
  const { conversation, layout, settings } = workbench;
  const isNew = git !== undefined;
  const send = () => {
    if (!waits) void conversation.send(session, git?.());
  };
  const isEmpty = useComputed(
    () => !hasContent(session.writing.value) && session.attaching.value.length === 0,
  );
  const place = useRef<HTMLDivElement>(null);
  const isDropping = useFileDrop(place, (files) => void conversation.attach(session, files));
  const placeholder = () => {
    if (isNew) return texts.placeholders[startIn(session.folder.value)]();
    if (session.status.value !== "running") return texts.placeholders.idle();
    return texts.placeholders[settings.current.value.followUpBehavior]();
  };
  return (
    <div class="console-place" ref={place}>
      {!isNew && <FollowUps session={session} />}
      {layout.tooLong.value.has(session.id.value ?? "") && <p class="not-kept">{texts.tooLong()}</p>}
      <NotKept />
      <EarlierModes session={session} />
      <div class={`console${isDropping ? " dropping" : ""}`} data-region>
        {(isDropping || children) && (
          <div class="state">{isDropping ? attachmentTexts.drop() : children}</div>
        )}
        <Attached session={session} />
        <WritingField session={session} placeholder={placeholder()} rows={isNew ? 3 : 1} send={send} />
        <div class="tools">
          {!isElsewhere(session.folder.value) && (
            <FilePicker
              name={attachmentTexts.attach()}
              take={(files) => void conversation.attach(session, files)}
            />
          )}
          <Choices session={session} />
          <span class="grow" />
          {consoleToolsOf(workbench).map(({ id, tool: Tool }) => (
            <Tool
              key={id}
              writer={session}
              append={(words) => {
                const writing = session.writing.peek();
                session.writing.value = { ...writing, text: `${writing.text} ${words}`.trim() };
              }}
            />
          ))}
          {isNew ? (
            <button type="button" class="button main" disabled={waits || isEmpty.value} onClick={send}>
              {texts.begin()}
              <kbd>{settings.current.value.sendShortcut === "enter" ? "⏎" : "Ctrl ⏎"}</kbd>
            </button>
          ) : (
            <IconButton
              icon="send"
              name={texts.send()}
              disabled={isEmpty.value}
              press={() => {
                send();
                focusConsole();
              }}
            />
          )}
        </div>
      </div>
    </div>
  );
}

/** Says that what the person has chosen during a run does not count for it. */
function EarlierModes({ session }: { session: Session }) {
  const { settings } = useWorkbench();
  const permissionMode = session.permissionMode.value ?? settings.current.value.permissionMode;
  const mode = useComputed(() => nextMode(session)).value;
  const { runsWith } = session;
  const isRunning = session.status.value === "running" && session.folder.value !== CLOUD_FOLDER;
  if (!isRunning || !runsWith) return null;
  if (runsWith.mode === mode && runsWith.permissionMode === permissionMode) return null;
  return (
    <p class="not-kept" role="status">
      {texts.earlierModes()}
    </p>
  );
}

/** Separate, so that the attachments are not rendered again at every letter. */
function Attached({ session }: { session: Session }) {
  const attachments = useComputed(() => session.writing.value.attachments);
  const coming = session.attaching.value.flatMap(({ names }) => names);
  if (attachments.value.length + coming.length === 0) return null;
  return (
    <AttachedFiles
      attachments={attachments.value}
      coming={coming}
      remove={(attachment) => {
        const writing = session.writing.peek();
        const others = writing.attachments.filter((other) => other !== attachment);
        session.writing.value = { ...writing, attachments: others };
        focusConsole();
      }}
    />
  );
}

interface FieldProps {
  session: Session;
  placeholder: string;
  rows: number;
  send: () => void;
}

/** The field is not rendered again while the person types, so that a key press stays fast. */
function WritingField({ session, placeholder, rows, send }: FieldProps) {
  const { conversation, host, panes, settings } = useWorkbench();
  const field = useRef<HTMLTextAreaElement>(null);
  const listId = useId();
  const trigger = useSignal<Trigger | null>(null);
  const suggestions = useSignal(NO_SUGGESTIONS);
  const chosen = useSignal(0);
  /** The person has moved into the list, so Enter accepts a suggestion. */
  const isInList = useSignal(false);
  /** What the list was looked up for. The person may have typed on since. */
  const listed = useRef<Trigger | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useLayoutEffect(() => {
    const element = field.current;
    // Not in the next frame: text typed until then would be replaced by the old text.
    const stop = effect(() => {
      const { text } = session.writing.value;
      if (element && element.value !== text) element.value = text;
    });
    // Focuses the field when its session comes into sight, unless the person clicked on something else there.
    const stopTaking = effect(() => {
      const pane = element?.closest("[data-pane]");
      if (panes.focused.value === session && !pane?.contains(document.activeElement)) element?.focus();
    });
    return () => {
      stop();
      stopTaking();
      clearTimeout(timer.current);
    };
  }, [session, panes]);

  const closeList = () => {
    clearTimeout(timer.current);
    trigger.value = null;
    // Always the same object: a new one would render the field again at every letter.
    suggestions.value = NO_SUGGESTIONS;
  };
  const lookUp = () => {
    clearTimeout(timer.current);
    const { value, selectionStart, selectionEnd } = field.current ?? {
      value: "",
      selectionStart: 0,
      selectionEnd: 0,
    };
    const found = selectionStart === selectionEnd ? triggerAt(value, selectionStart) : null;
    if (!found) return closeList();
    trigger.value = found;
    isInList.value = false;
    timer.current = setTimeout(() => list(found), LOOK_UP_AFTER_MS);
  };
  /** Fills the list; false when the person has typed on meanwhile. */
  const list = async (found: Trigger) => {
    const fitting = await suggestionsFor(host, session, found).catch(() => []);
    if (trigger.peek() !== found) return false;
    listed.current = found;
    suggestions.value = fitting;
    chosen.value = 0;
    isInList.value = false;
    return true;
  };
  const take = (suggestion: Suggestion | undefined) => {
    const element = field.current;
    if (!element || !trigger.value || !suggestion) return;
    const caret = element.selectionStart;
    const done = complete(session.writing.peek(), caret, trigger.value, suggestion);
    const { start } = trigger.value;
    element.focus();
    element.setSelectionRange(start, caret);
    insertText(done.writing.text.slice(start, done.writing.text.length - (element.value.length - caret)));
    session.writing.value = done.writing;
    element.setSelectionRange(done.caret, done.caret);
    closeList();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (suggestions.value.length > 0 && !event.isComposing) {
      const isEnding = event.key === "Tab" || (event.key === "Enter" && !event.shiftKey);
      const wanted = trigger.value;
      if (isEnding && wanted && wanted !== listed.current && !isInList.value) {
        // The list is still the one for the letters before. Pressed once more, the key no longer waits for the new one.
        event.preventDefault();
        event.stopPropagation();
        clearTimeout(timer.current);
        suggestions.value = NO_SUGGESTIONS;
        void list(wanted).then((isCurrent) => isCurrent && onKeyDown(event));
        return;
      }
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      const current = suggestions.value[chosen.value];
      // A number after "#" matches any session, so Enter only accepts a suggestion found by its name.
      const isMeant = isInList.value || isNamed(current, trigger.value);
      const isTaken = isEnding && (event.key === "Tab" || isMeant);
      if (step) {
        chosen.value = (chosen.value + step + suggestions.value.length) % suggestions.value.length;
        isInList.value = true;
      } else if (isTaken) take(current);
      else if (event.key === "Escape") closeList();
      if (step || isTaken || event.key === "Escape") {
        event.preventDefault();
        event.stopPropagation();
        return;
      }
    }
    if (sendsWith(event, settings.current.peek().sendShortcut)) {
      event.preventDefault();
      closeList();
      send();
    } else if (
      event.key === "Enter" &&
      (event.ctrlKey || event.metaKey || event.defaultPrevented) &&
      !event.isComposing
    ) {
      // Browsers insert no line for Ctrl+Enter, nor for an Enter that has waited for the list.
      event.preventDefault();
      insertText("\n");
    }
  };
  const isListed = suggestions.value.length > 0;
  return (
    <>
      {isListed && (
        <SuggestionList id={listId} suggestions={suggestions.value} chosen={chosen.value} take={take} />
      )}
      <textarea
        ref={field}
        data-console
        rows={rows}
        spellcheck
        aria-label={texts.message()}
        aria-autocomplete="list"
        aria-controls={isListed ? listId : undefined}
        aria-activedescendant={isListed ? `${listId}-${chosen.value}` : undefined}
        placeholder={placeholder}
        onInput={(event) => {
          session.writing.value = { ...session.writing.peek(), text: event.currentTarget.value };
          lookUp();
        }}
        onPaste={(event) => {
          const files = pastedFiles(event.clipboardData);
          if (files.length === 0) return;
          event.preventDefault();
          void conversation.attach(session, files);
        }}
        onClick={lookUp}
        onKeyDown={onKeyDown}
        onBlur={closeList}
      />
    </>
  );
}
