/*
 * Draws the form in which a sent text is edited and sent again. The field is uncontrolled: it
 * starts with the written text, and its content is read from the element only on sending. The send
 * button and the send key both go through `submit`; closing after sending is left to the caller.
 */
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { useWorkbench } from "../../store/workbench.ts";
import { text } from "../text.ts";
import { sendsWith } from "./send-key.ts";

interface EditFormProps {
  /** Of the heading, which stays while the text is written anew. */
  id: string;
  heading: string;
  name: string;
  written: string;
  above?: ComponentChildren;
  below?: ComponentChildren;
  /** Beside the buttons. */
  choice: ComponentChildren;
  send: (text: string) => void;
  close: () => void;
}

/** Something that was sent already, written anew in its own place. */
export function EditForm({ id, heading, name, written, send, close, ...pieces }: EditFormProps) {
  const { settings } = useWorkbench();
  const field = useRef<HTMLTextAreaElement>(null);
  // Puts the caret behind the last character, ready to continue the text.
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.setSelectionRange(written.length, written.length);
  }, [written]);
  // Serves two events: preventing the default stops the form from loading a page, and the key from
  // adding a new line.
  const submit = (event: Event) => {
    event.preventDefault();
    // A blank field is passed on too, as an empty string.
    send(field.current?.value.trim() ?? "");
  };
  return (
    <form
      class="request editing"
      onSubmit={submit}
      onKeyDown={(event) => {
        // During composition Escape belongs to the input method. Otherwise it stops here, so that
        // handlers further out do not react as well.
        if (event.key === "Escape" && !event.isComposing) {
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
        defaultValue={written}
        onKeyDown={(event) => {
          if (sendsWith(event, settings.current.peek().sendShortcut)) submit(event);
        }}
      />
      {pieces.below}
      <div class="actions">
        {pieces.choice}
        <button type="button" class="button" onClick={close}>
          {text("Cancelar", "Cancel")}
        </button>
        <button type="submit" class="button main">
          {text("Enviar de novo", "Send again")}
        </button>
      </div>
    </form>
  );
}
