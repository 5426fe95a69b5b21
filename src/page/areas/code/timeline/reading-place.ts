import type { RefObject } from "preact";
import { useLayoutEffect, useMemo } from "preact/hooks";
import type { Session } from "../../../store/session/session.ts";

/** A reader who is this close to the end counts as being there. */
const AT_END = 40;
/** Scrolling within this time after a key press, the wheel or a touch is the person's own; each step extends it. */
const SCROLLS_ON_MS = 250;
/** How long an element takes to get its size after it was opened. */
const OPENS_WITHIN_MS = 300;
/** How many frames a target is checked: turns get their real heights when they become visible, which may move it. */
const SETTLES_IN_FRAMES = 12;

interface ReadingPlace {
  /** Scrolls to an element and keeps it in sight while the text around it is laid out. */
  goTo(find: () => HTMLElement | null | undefined, offset?: number): void;
}

/**
 * Controls the scroll position of a conversation. The end stays in sight until the person scrolls up; resizing the
 * window or text that grows or folds does not count as scrolling.
 */
export function useReadingPlace(scroller: RefObject<HTMLElement | null>, session: Session): ReadingPlace {
  const place = useMemo(() => createReadingPlace(scroller, session), [scroller, session]);
  useLayoutEffect(place.watch, [place]);
  return place;
}

function createReadingPlace(
  scroller: RefObject<HTMLElement | null>,
  session: Session,
): ReadingPlace & { watch: () => () => void } {
  const { atEnd } = session;
  let scrolledAt = Number.NEGATIVE_INFINITY;
  let isDragging = false;
  let isPressed = false;
  /** The conversation has grown while the person pressed something. */
  let isLate = false;
  /** The person has selected text here, and has not gone to the end or pressed anything outside since. */
  let isSelecting = false;
  /** The element that the person has just opened or closed: it must stay under the pointer. */
  let held: { element: Element; top: number; until: number } | undefined;
  let journey = 0;

  const leftBelow = (box: HTMLElement) => box.scrollHeight - box.scrollTop - box.clientHeight;

  const goTo: ReadingPlace["goTo"] = (find, offset = 0) => {
    atEnd.value = false;
    const current = ++journey;
    const began = performance.now();
    const look = (frames: number) => {
      const box = scroller.current;
      if (!box || current !== journey || scrolledAt > began) return;
      const element = find();
      if (element) {
        const moved = element.getBoundingClientRect().top - box.getBoundingClientRect().top - offset;
        if (Math.abs(moved) >= 1) box.scrollTop += moved;
      }
      if (frames > 0) requestAnimationFrame(() => look(frames - 1));
    };
    look(SETTLES_IN_FRAMES);
  };

  const watch = () => {
    const box = scroller.current;
    const content = box?.firstElementChild;
    if (!box || !content) return () => {};
    let lastTop = box.scrollTop;

    const byPerson = () => {
      scrolledAt = performance.now();
    };
    const onKeyDown = ({ target }: Event) => {
      // Whoever writes a request anew and sends it with Enter wants to see the answer.
      if (!(target instanceof Element && target.closest("form"))) byPerson();
    };
    const onPointerDown = (event: PointerEvent) => {
      // A press on the box itself is on its scroll bar; the middle button scrolls from anywhere.
      isDragging = event.target === box || event.button === 1;
      isPressed = event.button === 0;
    };
    const onPointerUp = () => {
      if (isDragging) byPerson();
      // Not at once, since the click has yet to hit its target.
      if (isLate && atEnd.peek()) requestAnimationFrame(keepPlace);
      isDragging = isPressed = isLate = false;
    };
    const onSelect = () => {
      const selection = document.getSelection();
      isSelecting = selection?.type === "Range" && box.contains(selection.anchorNode);
    };
    const onPressAnywhere = ({ target }: Event) => {
      isSelecting &&= target instanceof Node && box.contains(target);
    };
    const onScroll = () => {
      if (isDragging || performance.now() - scrolledAt < SCROLLS_ON_MS) {
        byPerson();
        // Even one pixel upwards means that the person wants to read.
        atEnd.value = leftBelow(box) < (box.scrollTop < lastTop ? 1 : AT_END);
      }
      lastTop = box.scrollTop;
    };
    const onClick = ({ target }: Event) => {
      const element = target instanceof Element ? target.closest("[aria-expanded], .earlier") : null;
      if (!element) return;
      const { top } = element.getBoundingClientRect();
      held = { element, top, until: performance.now() + OPENS_WITHIN_MS };
    };
    const keepPlace = () => {
      if (held?.element.isConnected && performance.now() < held.until) {
        box.scrollTop += held.element.getBoundingClientRect().top - held.top;
        atEnd.value = leftBelow(box) < AT_END;
        return;
      }
      // Text must not run away from the pointer that is selecting it, or about to.
      if (atEnd.peek() && isSelecting) atEnd.value = leftBelow(box) < 1;
      isLate = isPressed;
      if (isPressed) return;
      // While the person writes a request anew, the form stays where it is.
      if (atEnd.peek() && !box.querySelector("form:focus-within")) box.scrollTop = box.scrollHeight;
      // The whole conversation is visible, so its end is too.
      else if (box.scrollHeight <= box.clientHeight) atEnd.value = true;
    };
    // Runs before the frame is painted, so nothing is seen to move.
    const observer = new ResizeObserver(keepPlace);
    const remember = () => {
      if (atEnd.peek()) {
        delete session.readingPlace;
        return;
      }
      const edge = box.getBoundingClientRect().top;
      const turns = [...box.querySelectorAll<HTMLElement>("[data-turn]")];
      const element = turns.find((candidate) => candidate.getBoundingClientRect().bottom > edge + 1);
      const turn = session.turns
        .peek()
        .find(({ request }) => String(request?.turnIndex) === element?.dataset.turn);
      if (element && turn) {
        session.readingPlace = { turn, offset: element.getBoundingClientRect().top - edge };
      }
    };

    observer.observe(content);
    observer.observe(box);
    const ends = new AbortController();
    const { signal } = ends;
    box.addEventListener("wheel", byPerson, { passive: true, signal });
    box.addEventListener("touchmove", byPerson, { passive: true, signal });
    box.addEventListener("keydown", onKeyDown, { signal });
    box.addEventListener("pointerdown", onPointerDown, { signal });
    // Another program can take the pointer in the middle of a press. Who types again has released it.
    for (const end of ["pointerup", "pointercancel", "keydown"])
      window.addEventListener(end, onPointerUp, { signal });
    window.addEventListener("pointerdown", onPressAnywhere, { signal });
    document.addEventListener("selectionchange", onSelect, { signal });
    box.addEventListener("scroll", onScroll, { passive: true, signal });
    box.addEventListener("click", onClick, { capture: true, signal });
    const stopFollowing = atEnd.subscribe((isAtEnd) => {
      if (!isAtEnd) return;
      // However shortly before the person has scrolled: what moves now is the conversation itself.
      scrolledAt = Number.NEGATIVE_INFINITY;
      isSelecting = false;
      box.scrollTop = box.scrollHeight;
    });
    const { readingPlace } = session;
    if (readingPlace) {
      const { turnIndex } = readingPlace.turn.request ?? {};
      goTo(() => box.querySelector<HTMLElement>(`[data-turn="${turnIndex}"]`), readingPlace.offset);
    }
    return () => {
      remember();
      journey++;
      stopFollowing();
      observer.disconnect();
      ends.abort();
    };
  };
  return { goTo, watch };
}
