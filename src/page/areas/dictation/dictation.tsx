import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { readBase64 } from "../../store/conversation/attachments.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { secondClock } from "../../ui/clock.ts";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { insertText } from "../../ui/writing/insert-text.ts";
import { elapsedText } from "../../words/times.ts";
import { type Recording, record } from "./recorder.ts";
import { texts } from "./texts.ts";
import "./dictation.css";

const SHOWN_LEVELS = 40;

type State =
  | { kind: "listening"; since: number; recording: Recording }
  | { kind: "writing" }
  /** `sound` is set when the recording can be sent again, so that nothing said is lost. */
  | { kind: "failed"; problem: string; sound?: Blob };

/** Dictates into the console in which it is placed; `append` adds the text when the console is no longer visible. */
export function Dictation({ append }: { append: (words: string) => void }) {
  const { host, settings } = useWorkbench();
  const button = useRef<HTMLButtonElement>(null);
  const [state, setState] = useState<State | null>(null);
  const [levels, setLevels] = useState<readonly number[]>([]);

  const fieldOf = () => button.current?.closest(".console")?.querySelector("textarea");
  const close = () => {
    setState(null);
    fieldOf()?.focus();
  };
  const begin = async () => {
    setLevels([]);
    try {
      const hear = (level: number) => setLevels((before) => [...before.slice(1 - SHOWN_LEVELS), level]);
      const recording = await record(settings.current.peek().microphoneId, hear);
      setState({ kind: "listening", since: Date.now(), recording });
    } catch (error) {
      setState({ kind: "failed", problem: microphoneProblem(error) });
    }
  };
  const transcribe = async (sound: Blob) => {
    setState({ kind: "writing" });
    try {
      const audioBase64 = await readBase64(sound);
      const { text } = await host.request("speech/transcribe", { audioBase64, mime: sound.type });
      const words = text.trim();
      if (words === "") return setState({ kind: "failed", problem: texts.nothingSaid() });
      const field = fieldOf();
      if (field) writeInto(field, words);
      else append(words);
      close();
    } catch (error) {
      setState({ kind: "failed", problem: errorMessage(error), sound });
    }
  };
  const finish = async () => {
    if (state?.kind === "listening") await transcribe(await state.recording.finish());
  };
  const cancel = () => {
    if (state?.kind === "listening") state.recording.cancel();
    close();
  };
  // A person who leaves during a dictation finds the text on returning.
  const leave = useRef(finish);
  leave.current = finish;
  useEffect(() => () => void leave.current(), []);

  const sound = state?.kind === "failed" ? state.sound : undefined;
  return (
    <>
      <button
        type="button"
        ref={button}
        class="button only-icon"
        aria-label={texts.dictate()}
        title={texts.dictate()}
        // The second click of a double-click was meant for "Begin", which was in this place.
        onClick={(event) => event.detail < 2 && void begin()}
      >
        <Icon name="microphone" />
      </button>
      {state && (
        <section
          class="dictation"
          aria-label={texts.dictate()}
          onKeyDown={(event) => {
            if (event.key !== "Escape") return;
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

/** Takes the focus at once, so that Enter is enough. */
function FirstButton({ name, act }: { name: string; act: () => unknown }) {
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => button.current?.focus(), []);
  return (
    <button
      type="button"
      ref={button}
      class="button main"
      // The second click of a double-click was meant for the microphone, which was in this place.
      onClick={(event) => event.detail < 2 && act()}
    >
      {name}
    </button>
  );
}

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
  const blank = /\S$/.test(field.value.slice(0, field.selectionStart)) ? " " : "";
  field.focus();
  insertText(blank + words);
}

function microphoneProblem(error: unknown): string {
  const { name } = error as Error;
  if (name === "NotFoundError") return texts.noMicrophone();
  return name === "NotAllowedError" ? texts.refused() : errorMessage(error);
}
