import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { useWorkbench } from "../../../store/workbench.ts";
import { InnerButton } from "../../../ui/inner-button.tsx";
import { sendsWith } from "../../../ui/writing/send-key.ts";
import { texts } from "../texts.ts";
import type { LineComment, LineComments } from "./line-comments.ts";

interface CommentProps {
  comment: LineComment;
  comments: LineComments;
  /** The commented lines are gone, so the comment shows them itself. */
  isGone?: boolean;
  /** Set in the list of all comments. */
  place?: string;
}

/** A comment on a line, which the person can edit and delete. */
export function Comment({ comment, comments, isGone = false, place }: CommentProps) {
  const { about, words } = comment;
  const lineCount = about.text.split("\n").length;
  const isListed = place !== undefined;
  const [isOpen, setOpen] = useState(!isListed && words.peek() === "");
  const root = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (isListed) return undefined;
    return () => {
      // Delete a comment that is still empty when the person leaves it.
      if (words.peek().trim() === "") comments.remove([comment]);
    };
  }, [comment, comments, isListed, words]);
  /** Closes the comment, and puts the keyboard back where it was before. */
  const leave = () => {
    const isKept = words.peek().trim() !== "";
    (isKept ? root.current : stopBefore(root.current))?.focus();
    if (isKept) setOpen(false);
    else comments.remove([comment]);
  };
  return (
    <li ref={root} class="comment" data-stop tabIndex={-1} aria-label={texts.said(words.value)}>
      {isGone || isListed ? (
        <div class="about">
          <small>{place ?? texts.passageIsGone()}</small>
          <code class="cut">{about.text.trim()}</code>
        </div>
      ) : (
        lineCount > 1 && <small>{texts.linesAbove(lineCount)}</small>
      )}
      {isOpen ? (
        <CommentForm comment={comment} close={leave} />
      ) : (
        <div class="said">
          <p dir="auto">{words}</p>
          <InnerButton icon="pencil" name={texts.editComment()} isMain press={() => setOpen(true)} />
          <InnerButton
            icon="cross"
            name={texts.removeComment()}
            press={() => {
              stopBefore(root.current)?.focus();
              comments.remove([comment]);
            }}
          />
        </div>
      )}
    </li>
  );
}

function stopBefore(element: Element | null): HTMLElement | null {
  const before = element?.previousElementSibling ?? null;
  return before === null || before.matches("[data-stop]")
    ? (before as HTMLElement | null)
    : stopBefore(before);
}

/** Each letter is stored at once; cancelling restores the previous text. */
function CommentForm({ comment, close }: { comment: LineComment; close: () => void }) {
  const { settings } = useWorkbench();
  const { words } = comment;
  const field = useRef<HTMLTextAreaElement>(null);
  const before = useRef(words.peek()).current;
  useLayoutEffect(() => {
    if (!field.current) return;
    field.current.focus();
    field.current.setSelectionRange(before.length, before.length);
    grow(field.current);
    // Show the field with its buttons, or at least the field if the window is low.
    for (const part of [field.current.form, field.current]) part?.scrollIntoView({ block: "nearest" });
  }, [before]);
  const cancel = () => {
    words.value = before;
    close();
  };
  return (
    <form
      class="message-box"
      onSubmit={(event) => {
        event.preventDefault();
        close();
      }}
      onKeyDown={(event) => {
        // Escape only closes the form if nothing was changed.
        if (event.key === "Escape" && !event.isComposing && words.peek() === before) {
          event.stopPropagation();
          cancel();
        }
      }}
    >
      <textarea
        ref={field}
        rows={2}
        aria-label={texts.comment()}
        placeholder={texts.commentHint()}
        value={words}
        onInput={(event) => {
          words.value = event.currentTarget.value;
          grow(event.currentTarget);
        }}
        onKeyDown={(event) => {
          if (!sendsWith(event, settings.current.peek().sendShortcut)) return;
          event.preventDefault();
          close();
        }}
      />
      <div class="tools">
        <span class="grow" />
        <button type="button" class="button" onClick={cancel}>
          {texts.cancel()}
        </button>
        <button type="submit" class="button quiet">
          {texts.keepComment()}
        </button>
      </div>
    </form>
  );
}

function grow(field: HTMLTextAreaElement): void {
  if (field.scrollHeight > field.clientHeight) field.style.height = `${field.scrollHeight}px`;
}
