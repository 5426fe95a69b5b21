import type { ComponentChildren, RefObject } from "preact";
import { useId, useLayoutEffect, useRef } from "preact/hooks";
import { text } from "../text.ts";

interface DialogProps {
  title: string;
  close: () => void;
  children: ComponentChildren;
}

const EXPLANATION = ":scope > :not(h2, dl, .actions)";

/** A question that comes before everything else; Escape closes it. */
export function Dialog({ title, close, children }: DialogProps) {
  const id = useId();
  const dialog = useModal();
  useLayoutEffect(() => {
    const element = dialog.current;
    // What is asked is read out with the title, not only the button that has the keyboard.
    if (element) element.ariaDescribedByElements = [...element.querySelectorAll(EXPLANATION)];
  });
  return (
    <dialog ref={dialog} aria-labelledby={id} onClose={close}>
      <h2 id={id}>{title}</h2>
      {children}
    </dialog>
  );
}

interface QuestionProps extends DialogProps {
  /** What happens, in the word of the button that makes it happen. */
  yes: string;
  act: () => void;
}

/** "Really?": both answers close it. */
export function Question({ title, close, yes, act, children }: QuestionProps) {
  return (
    <Dialog title={title} close={close}>
      {children}
      <div class="actions">
        <button type="button" class="button quiet" onClick={close}>
          {text("Cancelar", "Cancel")}
        </button>
        <button
          type="button"
          class="button main"
          onClick={() => {
            close();
            act();
          }}
        >
          {yes}
        </button>
      </div>
    </Dialog>
  );
}

/**
 * Puts a dialog above everything else as long as it is drawn; then the focus goes back to where it was. One that a
 * click beside it closes must have no padding of its own.
 */
export function useModal({ closesBeside = false } = {}): RefObject<HTMLDialogElement | null> {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const before = document.activeElement;
    // The browser would give the focus back by itself, too early: a text field then hears keys but takes no letters.
    if (before instanceof HTMLElement) before.blur();
    const element = dialog.current;
    element?.showModal();
    // A long one is read from its title on, though its first button stands at the end.
    element?.scrollTo(0, 0);
    const onClick = (event: Event) => {
      if (event.target === element) element?.close();
    };
    if (closesBeside) element?.addEventListener("click", onClick);
    return () => {
      element?.removeEventListener("click", onClick);
      // Nothing else can take the focus until the dialog has left the document.
      queueMicrotask(() => {
        const isLost = document.activeElement === document.body;
        if (isLost && before instanceof HTMLElement && before.isConnected) before.focus();
      });
    };
  }, [closesBeside]);
  return dialog;
}
