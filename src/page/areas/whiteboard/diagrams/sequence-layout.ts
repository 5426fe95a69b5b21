/*
 * Turns actors and steps into coordinates for a sequence drawing. Texts are cut first, their
 * widths then set the gaps, and the columns are placed from left to right. Paths come last,
 * because each column's x is 0 until the placing loop has run.
 */
import type { SequenceBlock } from "../../../../shared/whiteboard/whiteboard-document.ts";
import { type Measure, wrapText } from "./text-lines.ts";

const HEAD_HEIGHT = 30;
const STEP_HEIGHT = 28;
const ACTOR_WIDTH = 160;
const LABEL_WIDTH = 240;
const LEAST_GAP = 24;
const LOOP = 26;

interface Actor {
  key: string;
  label: string;
  name: string;
  x: number;
  width: number;
}

interface Step {
  path: string;
  x: number;
  y: number;
  /** The label, cut to the room there is. */
  text: string;
  label: string;
}

interface SequencePicture {
  width: number;
  height: number;
  headHeight: number;
  actors: Actor[];
  steps: Step[];
}

/** One column for each actor, wide enough for messages between neighbours, and one line for each step. */
export function laySequenceOut(
  { actors, steps }: Pick<SequenceBlock, "actors" | "steps">,
  measure: Measure,
): SequencePicture {
  const columns = Object.entries(actors).map(([key, label]): Actor => {
    const name = wrapText(label || key, ACTOR_WIDTH, 1, measure)[0] ?? "";
    return { key, label, name, x: 0, width: Math.max(72, measure(name) + 28) };
  });
  const places = new Map(columns.map(({ key }, index) => [key, index]));
  const lines = steps.map(({ from, to, label }) => ({
    ...{ from: places.get(from) ?? 0, to: places.get(to) ?? 0, label },
    text: wrapText(label, LABEL_WIDTH, 1, measure)[0] ?? "",
  }));
  const gaps = columns.map(() => 0);
  for (const { from, to, text } of lines) {
    const left = Math.min(from, to);
    // Messages across several columns have enough room.
    if (Math.abs(from - to) <= 1)
      gaps[left] = Math.max(gaps[left] ?? 0, measure(text) + (from === to ? LOOP : 0));
  }
  let edge = 1;
  for (const [index, column] of columns.entries()) {
    const before = columns[index - 1];
    // Gaps run from centre to centre: after a column at 37, a gap of 203 puts the next at 37 + 203
    // + 24 = 264, unless the boxes need more.
    const away = before ? before.x + (gaps[index - 1] ?? 0) + LEAST_GAP : 0;
    column.x = Math.max(edge + column.width / 2, away);
    edge = column.x + column.width / 2 + LEAST_GAP;
  }
  const last = columns.at(-1);
  // The last gap can only come from an actor's messages to itself, which may stick out past its
  // box.
  const width = Math.max(edge - LEAST_GAP, (last?.x ?? 0) + (gaps.at(-1) ?? 0) + 8) + 1;
  const placed = lines.map(({ from, to, label, text }, index): Step => {
    const y = HEAD_HEIGHT + (index + 1) * STEP_HEIGHT;
    const [start, end] = [columns[from]?.x ?? 0, columns[to]?.x ?? 0];
    if (from === to) {
      const path = `M${start} ${y - 9}h${LOOP - 8}v10H${start + 1}`;
      return { path, x: start + LOOP + measure(text) / 2, y, text, label };
    }
    // Stops one pixel short of the target's line, on the side the message comes from.
    const path = `M${start} ${y}H${end + (end > start ? -1 : 1)}`;
    return { path, x: (start + end) / 2, y: y - 7, text, label };
  });
  // Leaves 16 below the last step: two steps give 30 + 3 * 28 - 12 = 102, with the second at 86.
  const height = HEAD_HEIGHT + (steps.length + 1) * STEP_HEIGHT - 12;
  return { width, height, headHeight: HEAD_HEIGHT, actors: columns, steps: placed };
}
