import type { RefObject } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { texts } from "./texts.ts";

interface RenameProps {
  title: string;
  /** The new name, or null when it stays as it was. */
  done: (name: string | null) => void;
}

/** The title as a text field: Enter takes it over, Escape leaves it, going elsewhere takes it over too. */
export function RenameField({ title, done }: RenameProps) {
  const field = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  useLayoutEffect(() => field.current?.select(), []);
  const finish = (isTaken: boolean) => {
    if (isDone.current) return;
    isDone.current = true;
    const name = field.current?.value.trim() ?? "";
    done(isTaken && name !== "" && name !== title ? name : null);
  };
  return (
    <input
      ref={field}
      class="text-field rename"
      aria-label={texts.sessionName()}
      defaultValue={title}
      onBlur={() => finish(true)}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.key === "Enter" && !event.isComposing) finish(true);
        if (event.key === "Escape") finish(false);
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
