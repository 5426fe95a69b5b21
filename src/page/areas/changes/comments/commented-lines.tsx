import { type Signal, useSignal } from "@preact/signals";
import type { RefObject } from "preact";
import { useLayoutEffect, useMemo, useRef } from "preact/hooks";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import type { ChangedLine } from "../../../text/change.ts";
import { ChangedLines, type ChangedLinesProps } from "../../../text/change-view.tsx";
import { Icon } from "../../../ui/icons.tsx";
import { useRoving } from "../../../ui/keyboard/roving.ts";
import { texts } from "../texts.ts";
import { Comment } from "./comment.tsx";
import { commentsOf, passageOf, placeComments } from "./line-comments.ts";
import "./comments.css";

interface CommentedLinesProps extends ChangedLinesProps {
  session: Session;
  /** Relative to the repository's root. */
  path: string;
}

/** The line under the mouse or the keyboard's focus, and its vertical position. */
interface Pointed {
  row: HTMLElement;
  line: ChangedLine;
  top: number;
}

/** A file's changed lines, each of which can be commented on for the agent. */
export function CommentedLines({ session, path, lines, runsOf }: CommentedLinesProps) {
  const { layout } = useWorkbench();
  const comments = commentsOf(session, layout);
  const list = useRoving<HTMLElement>();
  const pointed = useSignal<Pointed | null>(null);
  /** The row where a selection with the keyboard began. */
  const selectFrom = useRef<HTMLElement>(null);
  const all = comments.all.value;
  const below = useMemo(() => {
    const own = all.filter((comment) => comment.path === path);
    return new Map(
      [...placeComments(own, lines)].map(([line, placed]) => [
        line,
        placed.map((comment) => (
          <Comment key={comment.id} comment={comment} comments={comments} isGone={line === undefined} />
        )),
      ]),
    );
  }, [all, comments, lines, path]);
  useSeenWidth(list, below.size > 0);

  const pointTo = (row: HTMLElement | undefined) => {
    const line = row?.isConnected ? lines[indexOf(row)] : undefined;
    pointed.value = row && line ? { row, line, top: row.offsetTop } : null;
  };
  const pointAt = ({ target }: Event) => {
    const row = rowOf(target);
    if (row) pointTo(row);
  };
  // New comments move the lines, so another one may be under the mouse now.
  useLayoutEffect(() => pointTo(pointed.peek()?.row), [below]);
  const begin = (line: ChangedLine) => {
    const chosen = selectedWith(line, lines);
    document.getSelection()?.empty();
    selectFrom.current = null;
    pointed.value = null;
    comments.begin(path, passageOf(lines, chosen));
  };
  return (
    <section
      class="commented"
      aria-label={texts.lines()}
      ref={list}
      onPointerOver={pointAt}
      onFocusIn={(event) => {
        pointAt(event);
        const row = rowOf(event.target);
        if (row && selectFrom.current) select(selectFrom.current, row);
      }}
      onPointerDown={() => {
        selectFrom.current = null;
      }}
      onPointerLeave={() => {
        pointed.value = null;
      }}
      onFocusOut={({ currentTarget, relatedTarget }) => {
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) pointed.value = null;
      }}
      onKeyDown={(event) => {
        const row = rowOf(event.target);
        if (row !== event.target) return;
        if (event.key.startsWith("Arrow")) {
          selectFrom.current = event.shiftKey ? (selectFrom.current ?? row) : null;
        }
        const line = event.key === "Enter" && lines[indexOf(row)];
        if (!line) return;
        event.preventDefault();
        begin(line);
      }}
    >
      <ChangedLines lines={lines} runsOf={runsOf} remarks={{ nameOf: texts.line, below }} />
      <Offer pointed={pointed} begin={begin} />
    </section>
  );
}

function rowOf(place: EventTarget | null): HTMLElement | null {
  const element = place instanceof Text ? place.parentElement : place;
  return element instanceof Element ? element.closest<HTMLElement>("[data-line]") : null;
}

const indexOf = (place: EventTarget | null) => Number(rowOf(place)?.dataset.line ?? -1);

/** The selected lines if this line is one of them, else only this line. */
function selectedWith(line: ChangedLine, lines: readonly ChangedLine[]): readonly ChangedLine[] {
  const selection = document.getSelection();
  const ends = [selection?.anchorNode, selection?.focusNode].map((node) => indexOf(node ?? null));
  const selected = ends.includes(-1) ? [] : lines.slice(Math.min(...ends), Math.max(...ends) + 1);
  return selected.includes(line) ? selected : [line];
}

function select(from: HTMLElement, to: HTMLElement): void {
  const isUp = to.compareDocumentPosition(from) & Node.DOCUMENT_POSITION_FOLLOWING;
  const [start, end] = [0, 2];
  document.getSelection()?.setBaseAndExtent(from, isUp ? end : start, to, isUp ? start : end);
}

/**
 * Makes comments as wide as the visible part of the list, however long its lines are. A container query would
 * recompute the style of all lines with each letter.
 */
function useSeenWidth(list: RefObject<HTMLElement | null>, isNeeded: boolean): void {
  useLayoutEffect(() => {
    const element = list.current;
    if (!element || !isNeeded) return undefined;
    const observer = new ResizeObserver(() => {
      element.style.setProperty("--seen-width", `${element.clientWidth}px`);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [list, isNeeded]);
}

/** A single button that moves to the current line; thousands of buttons would cost more than the lines themselves. */
function Offer({ pointed, begin }: { pointed: Signal<Pointed | null>; begin: (line: ChangedLine) => void }) {
  if (!pointed.value) return null;
  const { line, top } = pointed.value;
  const name = texts.commentOn(line.number);
  return (
    <button
      type="button"
      class="button only-icon comment-here"
      style={{ top: `${top}px` }}
      tabIndex={-1}
      aria-label={name}
      title={name}
      // Pressing the button would otherwise clear the selection.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => begin(line)}
    >
      <Icon name="plus" />
    </button>
  );
}
