import { type Signal, useComputed, useSignal, useSignalEffect } from "@preact/signals";
import { useEffect } from "preact/hooks";
import type { Session } from "../../../store/session/session.ts";
import type { Turn } from "../../../store/session/turn.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { useAction } from "../../../ui/action.tsx";
import { Icon } from "../../../ui/icons.tsx";
import { useRoving } from "../../../ui/keyboard/roving.ts";
import { useFound } from "../find/use-found.ts";
import { texts } from "../texts.ts";
import { useReadingPlace } from "./reading-place.ts";
import { TurnView } from "./turn-view.tsx";

/** How many items are rendered at first, and added each time the reader comes near the top. */
const DRAWN_AT_ONCE = 100;
const NEAR_TOP = 800;
/** More turns below the place that one goes to are rendered in the next frames, since hundreds at once take seconds. */
const TURNS_A_FRAME = 20;

/** The turns from `from` up to `to` that aren't rendered yet. */
interface Gap {
  from: Turn;
  to: Turn;
}

interface TimelineProps {
  session: Session;
  /** The request to scroll to; cleared once that has happened. */
  target: Signal<number | null>;
}

export function Timeline({ session, target }: TimelineProps) {
  const scroller = useRoving<HTMLElement>({ beginsAtEnd: true });
  const { atEnd } = session;
  const read = atEnd.peek() ? undefined : session.readingPlace?.turn;
  /** The first rendered turn; null renders about the usual number of items, counted from the end. */
  const first = useSignal<Turn | null>(read ?? null);
  const gap = useSignal(read ? gapBelow(session.turns.peek(), read) : null);
  const drawn = useComputed(() => {
    const turns = session.turns.value;
    const known = first.value ? turns.indexOf(first.value) : -1;
    if (known < 0) return turns.slice(startBefore(turns, turns.length));
    const [from, to] = gap.value ? [turns.indexOf(gap.value.from), turns.indexOf(gap.value.to)] : [-1, -1];
    return from < known || to < from ? turns.slice(known) : [...turns.slice(known, from), ...turns.slice(to)];
  });
  const { goTo } = useReadingPlace(scroller, session);

  useSignalEffect(() => {
    // A reader at the end does not need turns that have scrolled far away.
    session.turns.value;
    if (atEnd.value) first.value = gap.value = null;
  });
  useSignalEffect(() => {
    const left = gap.value;
    if (!left) return;
    const frame = requestAnimationFrame(() => {
      gap.value = gapBelow(session.turns.peek(), left.from, left.to);
    });
    return () => cancelAnimationFrame(frame);
  });

  const drawMore = () => {
    const turns = session.turns.peek();
    const shown = drawn.peek()[0];
    const start = shown ? turns.indexOf(shown) : 0;
    // At the very top the browser would stay there instead of keeping the visible text in place.
    if (scroller.current?.scrollTop === 0) scroller.current.scrollTop = 1;
    if (start > 0) first.value = turns[startBefore(turns, start)] ?? null;
  };

  const draw = (turn: Turn) => {
    if (drawn.peek().includes(turn)) return;
    gap.value = gapBelow(session.turns.peek(), turn, gap.peek()?.to ?? drawn.peek()[0]);
    first.value = turn;
  };
  useFound({ session, scroller, draw });

  useEffect(() => {
    // Comes before the browser selects everything, so that a copy has the whole conversation.
    const drawAll = ({ target }: Event) => {
      if (target !== document.body) return;
      gap.value = null;
      first.value = session.turns.peek()[0] ?? null;
    };
    document.addEventListener("selectstart", drawAll);
    return () => document.removeEventListener("selectstart", drawAll);
  }, [first, gap, session]);

  useSignalEffect(() => {
    const turnIndex = target.value;
    if (turnIndex === null) return;
    const turn = session.turns.peek().find(({ request }) => request?.turnIndex === turnIndex);
    if (turn) draw(turn);
    target.value = null;
    // Not to the request itself, which moves along with the reader to the end of its turn.
    const drawnTurn = () => scroller.current?.querySelector<HTMLElement>(`[data-turn="${turnIndex}"]`);
    goTo(drawnTurn);
    // In the next frame, when the turn has been rendered.
    requestAnimationFrame(() =>
      drawnTurn()?.querySelector<HTMLElement>("[data-stop]")?.focus({ preventScroll: true }),
    );
  });

  return (
    <section class="timeline" data-region ref={scroller} aria-label={texts.conversation()}>
      <div class="turns">
        {drawn.value[0] !== session.turns.value[0] && <NearTop scroller={scroller} reached={drawMore} />}
        <HistoryState session={session} />
        {drawn.value.map((turn) => (
          <TurnView key={turn} session={session} turn={turn} />
        ))}
      </div>
      {!atEnd.value && (
        <button
          type="button"
          class="button only-icon quiet to-end"
          aria-label={texts.toEnd()}
          title={texts.toEnd()}
          onClick={() => {
            atEnd.value = true;
          }}
        >
          <Icon name="down" />
        </button>
      )}
    </section>
  );
}

/** The turn from which about the usual number of items lead up to `end`. */
function startBefore(turns: readonly Turn[], end: number): number {
  let start = end;
  for (let items = 0; start > 0 && items < DRAWN_AT_ONCE; start--) {
    items += 1 + (turns[start - 1]?.items.peek().length ?? 0);
  }
  return start;
}

/** What is still left out between the next turns from `turn` on and those that are rendered from `to` on. */
function gapBelow(
  turns: readonly Turn[],
  turn: Turn,
  to = turns[startBefore(turns, turns.length)],
): Gap | null {
  const start = turns.indexOf(turn) + TURNS_A_FRAME;
  const from = turns[start];
  return from && to && start < turns.indexOf(to) ? { from, to } : null;
}

interface NearTopProps {
  scroller: { current: HTMLElement | null };
  reached: () => void;
}

/**
 * Asks for more turns when the top is near, once after each rendering; the browser keeps the visible text in place.
 */
function NearTop({ scroller, reached }: NearTopProps) {
  useEffect(() => {
    const box = scroller.current;
    if (!box) return;
    const look = () => {
      if (box.scrollTop > NEAR_TOP) return;
      box.removeEventListener("scroll", look);
      reached();
    };
    box.addEventListener("scroll", look, { passive: true });
    look();
    return () => box.removeEventListener("scroll", look);
  });
  return null;
}

function HistoryState({ session }: { session: Session }) {
  const { sessions } = useWorkbench();
  const { isBusy, run } = useAction();
  const history = session.history.value;
  if (history === "reading") return <p class="reading dim">{texts.reading()}</p>;
  if (history !== "unavailable") return null;
  // At the start the account may not be confirmed yet.
  const isWithheld = sessions.withheld.value > 0 && !sessions.metaOf(session);
  if (isWithheld) return <p class="reading dim">{texts.conversationWithheld()}</p>;
  return (
    <div class="problem" role="alert">
      <p>
        {texts.historyUnavailable()} {session.historyProblem.value}
      </p>
      <button
        type="button"
        class="button"
        disabled={isBusy}
        onClick={() => run(() => sessions.readHistory(session))}
      >
        {texts.tryAgain()}
      </button>
    </div>
  );
}
