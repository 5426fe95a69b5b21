/*
 * Draws the microphone button and the strip that shows a dictation's progress. The state moves
 * from opening to listening to writing, then back to null or to failed, and is looked up by writer
 * rather than held in the component, so it outlasts a change of session. begin() opens the
 * recorder, finish() collects the sound and transcribe() turns it into words. Those go into the
 * console's text field if it is still on the page, and to append() otherwise.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { readBase64 } from "../../store/conversation/attachments.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { dictationOf, type Dictation as State } from "../../store/writing/dictation.ts";
import { secondClock } from "../../ui/clock.ts";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { insertText } from "../../ui/writing/insert-text.ts";
import { elapsedText } from "../../words/times.ts";
import { record } from "./recorder.ts";
import { texts } from "./texts.ts";
import "./dictation.css";

/**
 * Number of volume bars kept. 1 - 40 makes the slice in begin() start at -39, so the newest 39
 * stay and the new level is the fortieth.
 */
const SHOWN_LEVELS = 40;

interface DictationProps {
  /** The session or chat for which the person dictates. */
  writer: object;
  /** Adds the text when the console is no longer visible. */
  append: (words: string) => void;
}

/** Dictates into the console in which it is placed. */
export function Dictation({ writer, append }: DictationProps) {
  const { host, settings } = useWorkbench();
  const button = useRef<HTMLButtonElement>(null);
  const dictation = dictationOf(writer);
  const state = dictation.value;
  const [levels, setLevels] = useState<readonly number[]>([]);

  // Looks the field up on each call. After the component is gone the ref is empty and this gives
  // undefined, which sends the words to append().
  const fieldOf = () => button.current?.closest(".console")?.querySelector("textarea");
  const close = () => {
    dictation.value = null;
    fieldOf()?.focus();
  };
  const begin = async () => {
    // Any state blocks a new start, including a failure that has not been closed, so a second
    // press cannot open a second microphone.
    if (dictation.peek()) return;
    // This very object marks the attempt. Comparing by identity after the wait tells it apart from
    // a later attempt, which would also be "opening".
    const opening: State = { kind: "opening" };
    dictation.value = opening;
    setLevels([]);
    try {
      const hear = (level: number) => setLevels((before) => [...before.slice(1 - SHOWN_LEVELS), level]);
      const recording = await record(settings.current.peek().microphoneId, hear);
      // The person may have left before the microphone was open.
      if (dictation.peek() !== opening) return recording.cancel();
      dictation.value = { kind: "listening", since: Date.now(), recording };
    } catch (error) {
      // An attempt that was given up must not put its error over a newer state.
      if (dictation.peek() === opening) {
        dictation.value = { kind: "failed", problem: microphoneProblem(error) };
      }
    }
  };
  // Serves both the first try and the retry. On an error the sound is kept in the state so that it
  // can be sent again; a recording without words keeps none, so it can only be closed.
  const transcribe = async (sound: Blob) => {
    dictation.value = { kind: "writing" };
    try {
      const audioBase64 = await readBase64(sound);
      const { text } = await host.request("speech/transcribe", { audioBase64, mime: sound.type });
      const words = text.trim();
      if (words === "") {
        dictation.value = { kind: "failed", problem: texts.nothingSaid() };
        return;
      }
      const field = fieldOf();
      if (field) writeInto(field, words);
      else append(words);
      close();
    } catch (error) {
      dictation.value = { kind: "failed", problem: errorMessage(error), sound };
    }
  };
  const finish = async () => {
    const current = dictation.peek();
    if (current?.kind !== "listening") return;
    // Set before waiting for the recorder, so that a second call finds another kind and returns.
    dictation.value = { kind: "writing" };
    await transcribe(await current.recording.finish());
  };
  const cancel = () => {
    if (state?.kind === "listening") state.recording.cancel();
    close();
  };
  // A person who leaves during a dictation finds the text on returning, or the sound if it was not written down.
  useEffect(
    () => () => {
      // This cleanup comes from the first render, where `state` is long out of date, so it asks
      // for the current value.
      const current = dictation.peek();
      if (current?.kind === "listening") void finish();
      // Clearing "opening" is what makes begin() cancel the microphone once it opens. A failure
      // that still has its sound stays, so it can be retried on return.
      const isOver = current?.kind === "opening" || (current?.kind === "failed" && !current.sound);
      if (isOver) dictation.value = null;
    },
    [],
  );

  const sound = state?.kind === "failed" ? state.sound : undefined;
  return (
    <>
      <button
        type="button"
        ref={button}
        class="button only-icon"
        aria-label={texts.dictate()}
        title={texts.dictate()}
        onClick={() => void begin()}
      >
        <Icon name="microphone" />
      </button>
      {state && state.kind !== "opening" && (
        <section
          class="dictation"
          aria-label={texts.dictate()}
          onKeyDown={(event) => {
            if (event.key !== "Escape") return;
            // Keeps Escape from also reaching handlers further up the page.
            event.stopPropagation();
            cancel();
          }}
        >
          {state.kind === "listening" && <Listening since={state.since} levels={levels} />}
          {state.kind === "writing" && (
            <p class="grow" role="status">
              {texts.writing()}
            </p>
          )}
          {state.kind === "failed" && (
            <p class="grow failure" role="alert">
              {state.problem}
            </p>
          )}
          {(state.kind === "listening" || sound) && (
            <button type="button" class="button" onClick={cancel}>
              {texts.cancel()}
            </button>
          )}
          {state.kind === "listening" && <FirstButton name={texts.insert()} act={finish} />}
          {state.kind === "failed" && (
            <FirstButton
              name={sound ? texts.tryAgain() : texts.close()}
              act={sound ? () => transcribe(sound) : cancel}
            />
          )}
        </section>
      )}
    </>
  );
}

/** Takes the focus at once, so that Enter is enough, but not from a person who is writing. */
function FirstButton({ name, act }: { name: string; act: () => unknown }) {
  const button = useRef<HTMLButtonElement>(null);
  // Runs once, when the button appears. The strip is redrawn with every new level, and taking the
  // focus each time would pull it away from other controls.
  useLayoutEffect(() => {
    if (!document.activeElement?.matches("textarea")) button.current?.focus();
  }, []);
  return (
    <button type="button" ref={button} class="button main" onClick={() => act()}>
      {name}
    </button>
  );
}

/**
 * The time is the clock minus the start, not a counter, so it is right again after coming back.
 * Each bar is at least 8% high to stay visible in silence: a level of 0.03 is drawn at 8%, 0.5 at
 * 50%.
 */
function Listening({ since, levels }: { since: number; levels: readonly number[] }) {
  return (
    <>
      <Mark state="runs" />
      <span role="status">{texts.listening()}</span>
      <span class="number">{elapsedText(secondClock.value - since)}</span>
      <span class="levels grow" aria-hidden="true">
        {levels.map((level, index) => (
          <i key={index} style={{ height: `${Math.max(8, Math.round(level * 100))}%` }} />
        ))}
      </span>
    </>
  );
}

/** Replaces the selection by the words, with a blank before them where needed. */
function writeInto(field: HTMLTextAreaElement, words: string): void {
  // After "Anote:" a blank is added; at the start of the field, or after a blank or a new line,
  // none is.
  const blank = /\S$/.test(field.value.slice(0, field.selectionStart)) ? " " : "";
  // insertText() is not told which field to use, so this one needs the focus first.
  field.focus();
  insertText(blank + words);
}

/**
 * These two names are what browsers give when no microphone exists and when access is denied;
 * other errors keep their own message.
 */
function microphoneProblem(error: unknown): string {
  const { name } = error as Error;
  if (name === "NotFoundError") return texts.noMicrophone();
  return name === "NotAllowedError" ? texts.refused() : errorMessage(error);
}
