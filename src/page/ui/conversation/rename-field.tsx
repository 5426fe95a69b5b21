import type { Signal } from "@preact/signals";
import type { RefObject } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";

interface RenameProps {
  /** The object being renamed, for screen readers. */
  name: string;
  title: string;
  /** Enter in an empty field takes the name away, so that the automatic title returns. */
  canBeEmpty?: boolean;
  /** Called with the new name, or null when it was not changed. */
  done: (name: string | null) => void;
  /** The text typed so far, for a field that may be rendered again in another place. */
  written?: Signal<string | null>;
}

/** A text field for the title: Enter and leaving the field accept the text, Escape cancels. */
export function RenameField({ name, title, canBeEmpty = false, done, written: kept }: RenameProps) {
  const field = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  useLayoutEffect(() => {
    field.current?.focus();
    if (!kept?.peek()) field.current?.select();
  }, [kept]);
  const finish = (isTaken: boolean, isEmptyMeant = false) => {
    if (isDone.current) return;
    isDone.current = true;
    if (kept) kept.value = null;
    const written = field.current?.value.trim() ?? "";
    done(isTaken && (written !== "" || isEmptyMeant) && written !== title ? written : null);
  };
  return (
    <input
      ref={field}
      class="text-field rename"
      aria-label={name}
      defaultValue={kept?.peek() ?? title}
      onInput={(event) => {
        if (kept) kept.value = event.currentTarget.value;
      }}
      // Later, since a field that is being moved to another place also loses the focus.
      onBlur={() => queueMicrotask(() => field.current && finish(true))}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.isComposing) return;
        const isEnter = event.key === "Enter";
        if (!isEnter && event.key !== "Escape") return;
        // Otherwise the same key press would trigger the title's button, which gets the focus now.
        event.preventDefault();
        finish(isEnter, canBeEmpty);
      }}
    />
  );
}

/** A `ref` for the title behind the field, which gets the focus after renaming unless that has moved elsewhere. */
export function useFocusAfterRename(isRenaming: boolean): RefObject<HTMLButtonElement | null> {
  const title = useRef<HTMLButtonElement>(null);
  const wasRenaming = useRef(false);
  useLayoutEffect(() => {
    if (wasRenaming.current && !isRenaming && document.activeElement === document.body)
      title.current?.focus();
    wasRenaming.current = isRenaming;
  }, [isRenaming]);
  return title;
}
