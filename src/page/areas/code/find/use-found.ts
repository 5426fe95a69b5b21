import { untracked, useSignalEffect } from "@preact/signals";
import type { RefObject } from "preact";
import type { Found, Session } from "../../../store/session/session.ts";
import type { Turn } from "../../../store/session/turn.ts";
import { blocksOf } from "../timeline/work.ts";
import { bringIntoSight, elementOf, rangesIn } from "./places.ts";

/** Where texts are searched: not in times, verbs and buttons. */
const SEARCHED = ".request h2, .answer, .remark, .step .cut, .inside";
const MARK_AGAIN_MS = 150;
const SETTLES_IN_FRAMES = 4;

interface FoundOptions {
  session: Session;
  scroller: RefObject<HTMLElement | null>;
  /** Has the turn drawn if it is not. */
  draw: (turn: Turn) => void;
}

/** Brings what was found into sight and marks it, and every other place that is drawn. */
export function useFound({ session, scroller, draw }: FoundOptions): void {
  useSignalEffect(() => {
    const found = session.found.value;
    const timeline = scroller.current;
    if (!found || !timeline) return;
    // Only the place itself counts: a turn that goes on must not pull the reader back to it.
    untracked(() => {
      session.atEnd.value = false;
      draw(found.turn);
      unfold(found);
    });
    let isCurrent = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const query = session.search.peek()?.query ?? "";
    const mark = () => markPlaces(timeline, found, query);
    // What is drawn anew, such as code that gets its colours, has lost its marks.
    const observer = new MutationObserver(() => {
      timer ??= setTimeout(() => {
        timer = undefined;
        mark();
      }, MARK_AGAIN_MS);
    });
    void (async () => {
      await nextFrame();
      if (isCurrent && placesOf(found, query, timeline).length === 0 && openInside(found)) await nextFrame();
      // Turns that come into sight get their real heights, which can move the place out again.
      for (let frame = 0; frame < SETTLES_IN_FRAMES && isCurrent; frame++) {
        const place = mark();
        if (place) bringIntoSight(place, timeline);
        else elementsOf(found, timeline)[0]?.scrollIntoView({ block: "center" });
        await nextFrame();
      }
      if (!isCurrent) return;
      // All of it is in sight, its end too.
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

/** Steps of a finished turn are folded into one line. */
function unfold({ turn, item }: Found): void {
  const isFolded = blocksOf(turn).some(
    (block) => block.kind === "work" && block.isFolded && item && block.items.includes(item),
  );
  if (isFolded) turn.open.value = true;
}

function openInside({ item }: Found): boolean {
  if (!item || !("open" in item) || item.open.peek()) return false;
  item.open.value = true;
  return true;
}

/** What the place is drawn as: a step has its inside below its line. */
function elementsOf({ turn, item }: Found, timeline: Element): Element[] {
  if (!item) return [...timeline.querySelectorAll(`[data-turn="${turn.request?.turnIndex}"] .request h2`)];
  const element = elementOf(item);
  const inside = element?.nextElementSibling;
  if (!element) return [];
  return element.matches(".step") && inside?.matches(".inside") ? [element, inside] : [element];
}

function placesOf(found: Found, query: string, timeline: Element): Range[] {
  return elementsOf(found, timeline)
    .flatMap((element) => (element.matches(".step") ? [...element.querySelectorAll(".cut")] : element))
    .flatMap((element) => rangesIn(element, query));
}

/** Answers the place itself. */
function markPlaces(timeline: HTMLElement, found: Found, query: string): Range | undefined {
  const places = placesOf(found, query, timeline);
  const place = places[Math.min(found.nth, places.length - 1)];
  const all = [...timeline.querySelectorAll(SEARCHED)]
    .filter((element) => !element.parentElement?.closest(".inside"))
    .flatMap((element) => rangesIn(element, query));
  CSS.highlights.set("found", new Highlight(...all));
  const current = new Highlight(...(place ? [place] : []));
  current.priority = 1;
  CSS.highlights.set("found-place", current);
  return place;
}
