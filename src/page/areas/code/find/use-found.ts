import { untracked, useSignalEffect } from "@preact/signals";
import type { RefObject } from "preact";
import type { Found, Session } from "../../../store/session/session.ts";
import type { Turn } from "../../../store/session/turn.ts";
import { blocksOf } from "../timeline/work.ts";
import { bringIntoSight, elementOf, rangesIn } from "./places.ts";

/** The elements that are searched; times, verbs and buttons are not. */
const SEARCHED = ".request h2, .answer, .remark, .step .cut, .inside";
const MARK_AGAIN_MS = 150;
const SETTLES_IN_FRAMES = 4;

interface FoundOptions {
  session: Session;
  scroller: RefObject<HTMLElement | null>;
  /** Renders the turn if it is not rendered yet. */
  draw: (turn: Turn) => void;
}

/** Scrolls to the found place and marks it, with all other matches that are rendered. */
export function useFound({ session, scroller, draw }: FoundOptions): void {
  useSignalEffect(() => {
    const found = session.found.value;
    const timeline = scroller.current;
    if (!found || !timeline) return;
    // Only depends on the place itself: a growing turn must not scroll the reader back.
    untracked(() => {
      session.atEnd.value = false;
      draw(found.turn);
      unfold(found);
    });
    let isCurrent = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const query = session.search.peek()?.query ?? "";
    const mark = () => markPlaces(timeline, found, query);
    // Marks are lost when an element is rendered again, for instance when code gets its colours.
    const observer = new MutationObserver(() => {
      timer ??= setTimeout(() => {
        timer = undefined;
        mark();
      }, MARK_AGAIN_MS);
    });
    void (async () => {
      await nextFrame();
      if (isCurrent && placesOf(found, query, timeline).length === 0 && openInside(found)) await nextFrame();
      // Turns get their real heights when they become visible, which may move the place out of sight again.
      for (let frame = 0; frame < SETTLES_IN_FRAMES && isCurrent; frame++) {
        const place = mark();
        if (!found.item) unfoldRequest(found, timeline);
        if (place) bringIntoSight(place, timeline);
        else elementsOf(found, timeline)[0]?.scrollIntoView({ block: "center" });
        await nextFrame();
      }
      if (!isCurrent) return;
      // The whole conversation is visible, so its end is too.
      if (timeline.scrollHeight <= timeline.clientHeight) session.atEnd.value = true;
      observer.observe(timeline, { childList: true, characterData: true, subtree: true });
    })();
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      observer.disconnect();
      CSS.highlights.clear();
    };
  });
}

const nextFrame = () => new Promise((done) => requestAnimationFrame(done));

/** Opens the line into which the steps of a finished turn are folded. */
function unfold({ turn, item }: Found): void {
  const isFolded = blocksOf(turn).some(
    (block) => block.kind === "work" && block.isFolded && item && block.items.includes(item),
  );
  if (isFolded) turn.open.value = true;
}

/** While its turn is read, a request stays at the top, folded: it is only whole where the turn begins. */
function unfoldRequest(found: Found, timeline: Element): void {
  const turn = elementsOf(found, timeline)[0]?.closest(".turn");
  if (turn && turn.getBoundingClientRect().top < timeline.getBoundingClientRect().top) turn.scrollIntoView();
}

function openInside({ item }: Found): boolean {
  if (!item || !("open" in item) || item.open.peek()) return false;
  item.open.value = true;
  return true;
}

/** The elements of the place; a step's content is below its line. */
function elementsOf({ turn, item }: Found, timeline: Element): Element[] {
  if (!item) return [...timeline.querySelectorAll(`[data-turn="${turn.request?.turnIndex}"] .request h2`)];
  const element = elementOf(item);
  const inside = element?.nextElementSibling;
  if (!element) return [];
  return element.matches(".step") && inside?.matches(".inside") ? [element, inside] : [element];
}

function placesOf(found: Found, query: string, timeline: Element): StaticRange[] {
  return elementsOf(found, timeline)
    .flatMap((element) => (element.matches(".step") ? [...element.querySelectorAll(".cut")] : element))
    .flatMap((element) => rangesIn(element, query));
}

/** Marks all matches and answers the range of the found one. */
function markPlaces(timeline: HTMLElement, found: Found, query: string): Range | undefined {
  const places = placesOf(found, query, timeline);
  const place = measurable(places[Math.min(found.nth, places.length - 1)]);
  const all = [...timeline.querySelectorAll(SEARCHED)]
    .filter((element) => !element.parentElement?.closest(".inside"))
    .flatMap((element) => rangesIn(element, query));
  CSS.highlights.set("found", new Highlight(...all));
  const current = new Highlight(...(place ? [place] : []));
  current.priority = 1;
  CSS.highlights.set("found-place", current);
  return place;
}

function measurable(place: StaticRange | undefined): Range | undefined {
  if (!place) return undefined;
  const range = new Range();
  range.setStart(place.startContainer, place.startOffset);
  range.setEnd(place.endContainer, place.endOffset);
  return range;
}
