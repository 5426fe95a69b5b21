import { effect, useComputed, useSignal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useId, useLayoutEffect, useRef } from "preact/hooks";
import type { GitPrep } from "../../../../shared/git/repo-info.ts";
import { hasContent, type Session } from "../../../store/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { Icon } from "../../../ui/icons.tsx";
import { focusConsole } from "../../../ui/regions.ts";
import { pastedFiles, useFileDrop } from "../attachments/file-sources.ts";
import { Pieces } from "../attachments/pieces.tsx";
import { texts as attachmentTexts } from "../attachments/texts.ts";
import { Choices } from "./choices.tsx";
import { complete, type Suggestion, type Trigger, triggerAt } from "./completion.ts";
import { FollowUps } from "./follow-ups.tsx";
import { sendsWith } from "./send-key.ts";
import { SuggestionList } from "./suggestion-list.tsx";
import { suggestionsFor } from "./suggestions.ts";
import { texts } from "./texts.ts";
import "./console.css";

/** While one types on, only the last word is looked up. */
const LOOK_UP_AFTER_MS = 80;
const NO_SUGGESTIONS: readonly Suggestion[] = [];

interface ConsoleProps {
  session: Session;
  /** The line above the text: the run's state, or where a new session begins. */
  children: ComponentChildren;
  /** Present for a session that does not exist yet. */
  git?: () => GitPrep | undefined;
}

export function Console({ session, children, git }: ConsoleProps) {
  const { conversation, settings } = useWorkbench();
  const isNew = git !== undefined;
  const send = () => conversation.send(session, git?.());
  const isEmpty = useComputed(
    () => !hasContent(session.writing.value) && session.attaching.value.length === 0,
  );
  const place = useRef<HTMLDivElement>(null);
  const isDropping = useFileDrop(place, (files) => void conversation.attach(session, files));
  const placeholder = () => {
    if (isNew) return texts.placeholders.start();
    if (session.status.value !== "running") return texts.placeholders.idle();
    return texts.placeholders[settings.current.value.followUpBehavior]();
  };
  return (
    <div class="console-place" ref={place}>
      {!isNew && <FollowUps session={session} />}
      <div class={`console${isDropping ? " dropping" : ""}`} data-region>
        <div class="state">{isDropping ? attachmentTexts.drop() : children}</div>
        <Attached session={session} />
        <WritingField session={session} placeholder={placeholder()} rows={isNew ? 3 : 1} send={send} />
        <div class="tools">
          <AttachButton session={session} />
          <Choices session={session} />
          <span class="grow" />
          {isNew ? (
            <button type="button" class="button main" disabled={isEmpty.value} onClick={send}>
              {texts.begin()}
              <kbd>{settings.current.value.sendShortcut === "enter" ? "⏎" : "Ctrl ⏎"}</kbd>
            </button>
          ) : (
            <button
              type="button"
              class="button only-icon"
              aria-label={texts.send()}
              title={texts.send()}
              disabled={isEmpty.value}
              onClick={send}
            >
              <Icon name="send" />
            </button>
          )}
        </div>
      </div>
    </div>
  );
}

/** What is attached so far: drawn again only when that changes, not with every letter. */
function Attached({ session }: { session: Session }) {
  const attachments = useComputed(() => session.writing.value.attachments);
  const coming = session.attaching.value.flatMap(({ names }) => names);
  if (attachments.value.length + coming.length === 0) return null;
  return (
    <Pieces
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

function AttachButton({ session }: { session: Session }) {
  const { conversation } = useWorkbench();
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <button
        type="button"
        class="button only-icon"
        aria-label={attachmentTexts.attach()}
        title={attachmentTexts.attach()}
        onClick={() => picker.current?.click()}
      >
        <Icon name="clip" />
      </button>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        onChange={(event) => {
          const files = [...(event.currentTarget.files ?? [])];
          // So that the same file can be picked again.
          event.currentTarget.value = "";
          focusConsole();
          if (files.length > 0) void conversation.attach(session, files);
        }}
      />
    </>
  );
}

interface FieldProps {
  session: Session;
  placeholder: string;
  rows: number;
  send: () => void;
}

/** The text itself is never drawn by the page while one types, so a key press costs nothing but itself. */
function WritingField({ session, placeholder, rows, send }: FieldProps) {
  const { conversation, host, settings } = useWorkbench();
  const field = useRef<HTMLTextAreaElement>(null);
  const listId = useId();
  const trigger = useSignal<Trigger | null>(null);
  const suggestions = useSignal(NO_SUGGESTIONS);
  const chosen = useSignal(0);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useLayoutEffect(() => {
    const element = field.current;
    // At once, not with the next frame: what is typed until then would bring the old text back.
    const stop = effect(() => {
      const { text } = session.writing.value;
      if (element && element.value !== text) element.value = text;
    });
    // A new place begins in its text field.
    element?.focus();
    return () => {
      stop();
      clearTimeout(timer.current);
    };
  }, [session]);

  const closeList = () => {
    clearTimeout(timer.current);
    trigger.value = null;
    // The same nothing each time: otherwise every letter would draw the field again.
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
    timer.current = setTimeout(async () => {
      const fitting = await suggestionsFor(host, session, found).catch(() => []);
      if (trigger.peek() !== found) return;
      suggestions.value = fitting;
      chosen.value = 0;
    }, LOOK_UP_AFTER_MS);
  };
  const take = (suggestion: Suggestion | undefined) => {
    const element = field.current;
    if (!element || !trigger.value || !suggestion) return;
    const done = complete(session.writing.peek(), element.selectionStart, trigger.value, suggestion);
    session.writing.value = done.writing;
    element.setSelectionRange(done.caret, done.caret);
    element.focus();
    closeList();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (suggestions.value.length > 0 && !event.isComposing) {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      const isTaken = event.key === "Tab" || (event.key === "Enter" && !event.shiftKey);
      if (step) chosen.value = (chosen.value + step + suggestions.value.length) % suggestions.value.length;
      else if (isTaken) take(suggestions.value[chosen.value]);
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
    } else if (event.key === "Enter" && (event.ctrlKey || event.metaKey) && !event.isComposing) {
      // The combination that does not send writes a line, which no browser does by itself.
      event.preventDefault();
      field.current?.setRangeText("\n", field.current.selectionStart, field.current.selectionEnd, "end");
      field.current?.dispatchEvent(new Event("input", { bubbles: true }));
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
