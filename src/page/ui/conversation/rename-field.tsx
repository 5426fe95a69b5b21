import type { Signal } from "@preact/signals";
import type { RefObject } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";

interface RenameProps {
  /** What is renamed, for a screen reader. */
  name: string;
  title: string;
  /** The new name, or null when it stays as it was. */
  done: (name: string | null) => void;
  /** What was written so far, where the field can be drawn anew in another place. */
  written?: Signal<string | null>;
}

/** The title as a text field: Enter takes it over, Escape leaves it, going elsewhere takes it over too. */
export function RenameField({ name, title, done, written: kept }: RenameProps) {
  const field = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  useLayoutEffect(() => {
    field.current?.focus();
    if (!kept?.peek()) field.current?.select();
  }, [kept]);
  const finish = (isTaken: boolean) => {
    if (isDone.current) return;
    isDone.current = true;
    if (kept) kept.value = null;
    const written = field.current?.value.trim() ?? "";
    done(isTaken && written !== "" && written !== title ? written : null);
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
      // A field that is taken away while it is drawn anew elsewhere loses the focus too.
      onBlur={() => queueMicrotask(() => field.current && finish(true))}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.isComposing) return;
        const isEnter = event.key === "Enter";
        if (!isEnter && event.key !== "Escape") return;
        // The same press would do what the title's button does, which gets the focus now.
        event.preventDefault();
        finish(isEnter);
      }}
    />
  );
}

/** For the title that the field stood in for: the keyboard goes on there, unless it went elsewhere meanwhile. */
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
