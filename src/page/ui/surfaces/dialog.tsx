import type { ComponentChildren, RefObject } from "preact";
import { useId, useLayoutEffect, useRef } from "preact/hooks";
import { text } from "../../language.ts";
import { returnFocus } from "../keyboard/regions.ts";

interface DialogProps {
  title: string;
  close: () => void;
  children: ComponentChildren;
}

const EXPLANATION = ":scope > :not(h2, dl, .actions)";

/** A modal dialog; Escape closes it. */
export function Dialog({ title, close, children }: DialogProps) {
  const id = useId();
  const dialog = useModal();
  useLayoutEffect(() => {
    const element = dialog.current;
    // The dialog's text is read by screen readers together with the title, not only the focused button.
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
  /** The name of the button that carries the action out. */
  yes: string;
  act: () => void;
}

/** A dialog that asks for confirmation; both buttons close it. */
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
 * Shows a dialog above everything else while it is rendered, then returns the focus. A dialog that closes on a click
 * beside it must have no padding.
 */
export function useModal({ closesBeside = false } = {}): RefObject<HTMLDialogElement | null> {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const before = document.activeElement;
    // The browser would return the focus too early: the text field would get key events but no letters.
    if (before instanceof HTMLElement) before.blur();
    const element = dialog.current;
    element?.showModal();
    // A long dialog begins at its title, although the first button is at its end.
    element?.scrollTo(0, 0);
    const onClick = (event: Event) => {
      if (event.target === element) element?.close();
    };
    if (closesBeside) element?.addEventListener("click", onClick);
    return () => {
      element?.removeEventListener("click", onClick);
      // Later, since nothing else can get the focus until the dialog has left the document.
      queueMicrotask(() => {
        const isLost = document.activeElement === document.body;
        if (isLost && before instanceof HTMLElement && before.isConnected) returnFocus(before);
      });
    };
  }, [closesBeside]);
  return dialog;
}
