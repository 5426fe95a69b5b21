import { useLayoutEffect, useRef } from "preact/hooks";
import { CONTROL_CHARACTERS } from "../../../shared/whiteboard/whiteboard-document.ts";
import { useAction } from "../../ui/action.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { Mark } from "../../ui/mark.tsx";
import { type BoardView, type NoteDraft, seenText } from "./board-view.ts";
import { texts } from "./texts.ts";

/** The editor for a note. The typed text is kept whatever happens to the board. */
export function NoteEditor({ view, draft }: { view: BoardView; draft: NoteDraft }) {
  const { run, problem, isBusy } = useAction();
  const field = useRef<HTMLTextAreaElement>(null);
  const { id, text, seen } = draft;
  useLayoutEffect(() => {
    // The focus is only taken for a new edit: a person who returns to the session writes to the agent.
    if (text === seenText(draft)) field.current?.focus();
  }, []);
  const current = view.board.value?.blocks.find((block) => block.id === id);
  const close = () => {
    view.draft.value = null;
  };
  const save = async () => {
    // Text pasted from documents may contain invisible control characters.
    const written = text.split(CONTROL_CHARACTERS).join("");
    const next = written.trim() === "" ? null : ({ id, type: "markdown", text: written } as const);
    if (await run(() => view.replace(id, seen, next))) close();
  };
  return (
    <>
      <form class="console note-editor" {...savedWith(save, isBusy)}>
        <textarea
          ref={field}
          rows={3}
          aria-label={texts.note()}
          value={text}
          onInput={(event) => {
            view.draft.value = { ...draft, text: event.currentTarget.value };
          }}
          onKeyDown={(event) => {
            if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) void save();
            if (event.isComposing) return;
            // Escape only closes the editor if nothing was changed.
            if (event.key === "Escape" && text === seenText(draft)) {
              event.preventDefault();
              close();
            }
          }}
        />
        <div class="actions">
          <span class="grow" />
          <button type="button" class="button quiet" onClick={close}>
            {texts.cancel()}
          </button>
          <button type="submit" class="button main" disabled={isBusy}>
            {texts.save()}
          </button>
        </div>
      </form>
      {problem && (
        <div class="problem" role="alert">
          <Mark state="failed" />
          <p>{problem}</p>
          <button
            type="button"
            class="button"
            onClick={() => {
              view.draft.value = { ...draft, seen: current, isBeside: current !== undefined };
              void run(view.read);
            }}
          >
            {texts.reload()}
          </button>
        </div>
      )}
    </>
  );
}
