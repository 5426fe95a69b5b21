import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { text } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";
import { pastedFiles } from "../ui/writing/file-sources.ts";
import { sendsWith } from "../ui/writing/send-key.ts";

interface EditFormProps {
  /** The id of the heading, which stays while the text is edited. */
  id: string;
  heading: string;
  name: string;
  /** The text as it was sent. */
  before: string;
  written: string;
  write: (text: string) => void;
  /** Takes pasted files. */
  attach?: (files: readonly File[]) => void;
  above?: ComponentChildren;
  below?: ComponentChildren;
  /** Shown beside the buttons. */
  choice: ComponentChildren;
  /** False while the text can't be sent yet. */
  canSend?: boolean;
  send: (text: string) => void;
  close: () => void;
}

/** Edits a message that was already sent, in its place. */
export function EditForm({
  id,
  heading,
  name,
  before,
  written,
  write,
  attach,
  canSend = true,
  send,
  close,
  ...pieces
}: EditFormProps) {
  const { settings } = useWorkbench();
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    // The focus is only taken for a new edit: a person who returns to the conversation writes in the console.
    if (written === before) field.current?.focus();
    field.current?.setSelectionRange(written.length, written.length);
  }, []);
  const submit = (event: Event) => {
    event.preventDefault();
    if (canSend) send(written.trim());
  };
  return (
    <form
      class="request editing"
      onSubmit={submit}
      onKeyDown={(event) => {
        // Escape only closes the editor if nothing was changed.
        if (event.key === "Escape" && !event.isComposing && written === before) {
          event.stopPropagation();
          close();
        }
      }}
    >
      <h2 id={id} class="hidden-text">
        {heading}
      </h2>
      {pieces.above}
      <textarea
        ref={field}
        aria-label={name}
        value={written}
        onInput={(event) => write(event.currentTarget.value)}
        onPaste={(event) => {
          const files = pastedFiles(event.clipboardData);
          if (!attach || files.length === 0) return;
          event.preventDefault();
          attach(files);
        }}
        onKeyDown={(event) => {
          if (sendsWith(event, settings.current.peek().sendShortcut)) submit(event);
        }}
      />
      {pieces.below}
      <div class="actions">
        {pieces.choice}
        <div class="actions">
          <button type="button" class="button" onClick={close}>
            {text("Cancelar", "Cancel")}
          </button>
          <button type="submit" class="button main" disabled={!canSend}>
            {text("Enviar de novo", "Send again")}
          </button>
        </div>
      </div>
    </form>
  );
}
