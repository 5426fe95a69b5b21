/*
 * Checks the flow and sequence layouts and the line wrapping by their geometry rather than by
 * fixed pictures. The helpers turn a finished FlowPicture into lists of offending boxes and links,
 * so an empty list means success and a failure names the culprits. All layouts get the same simple
 * text measure, which keeps the results independent of fonts.
 */
import { expect, test } from "vitest";
import { type FlowPicture, layFlowOut } from "./flow-layout.ts";
import { laySequenceOut } from "./sequence-layout.ts";
import { wrapText } from "./text-lines.ts";

/**
 * Seven pixels for each character, so a width of 56 holds exactly eight.
 */
const measure = (text: string) => text.length * 7;

/** Boxes that overlap, and boxes outside of the picture. */
function faults({ boxes, width, height }: FlowPicture): string[] {
  return boxes.flatMap((box, index) => {
    const isOutside =
      box.x < box.width / 2 || box.y < box.height / 2 || box.x + box.width / 2 > width || box.y > height;
    // Only later boxes are compared, so a pair is reported once. Boxes overlap if they are too
    // close on both axes; touching borders are allowed.
    const over = boxes.slice(index + 1).filter((other) => {
      const isBeside = Math.abs(box.x - other.x) >= (box.width + other.width) / 2;
      return !isBeside && Math.abs(box.y - other.y) < (box.height + other.height) / 2;
    });
    return [...(isOutside ? [box.node.key] : []), ...over.map(({ node }) => `${box.node.key} ${node.key}`)];
  });
}

/** Links that don't begin and end at the borders of their boxes, or that leave the picture. */
function strays({ boxes, links, width, height }: FlowPicture): string[] {
  const isAt = (key: string, [x = 0, y = 0]: readonly number[]) => {
    const box = boxes.find(({ node }) => node.key === key);
    if (!box) return false;
    // Negative within the box's extent, positive beyond it; the larger is 0 on the border. For a
    // box 64 wide and 34 high, a point 32 right of and 10 below the centre gives 0 and -7.
    const [beside, above] = [Math.abs(x - box.x) - box.width / 2, Math.abs(y - box.y) - box.height / 2];
    return Math.abs(Math.max(beside, above)) < 1;
  };
  return links.flatMap(({ edge: { from, to }, path }) => {
    // Relies on paths of absolute x y pairs, as M, L and Q have; an H or V would shift the even
    // and odd positions.
    const numbers = (path.match(/-?[\d.]+/g) ?? []).map(Number);
    const isInside = numbers.every((at, index) => at > 0 && at < (index % 2 === 0 ? width : height));
    const isWhole = isInside && isAt(from, numbers.slice(0, 2)) && isAt(to, numbers.slice(-2));
    return isWhole ? [] : `${from} ${to}`;
  });
}

// Forty links are the most that still get routed ways, while 200 put the boxes in rows, so both
// placements are tested.
test("each box has its place, in small and large diagrams of any shape", () => {
  const words = "a name that is longer than one line of a box can be, and then some more of it";
  for (const [count, links] of [
    [1, 0],
    [4, 6],
    [30, 40],
    [100, 200],
  ] as const) {
    // The first label is empty, so that box shows its key.
    const nodes = Array.from({ length: count }, (_, index) => ({
      ...{ key: `n${index}`, label: words.slice(0, (index * 11) % words.length) },
      ...(index % 3 === 0 && { path: "a.ts" }),
    }));
    // Some links form circles, and some lead back to their own box.
    const edges = Array.from({ length: links }, (_, index) => ({
      ...{ from: `n${(index * 7) % count}`, to: `n${(index * 13) % count}` },
      ...(index % 2 === 0 && { label: "uses" }),
    }));
    for (const direction of ["down", "right"] as const) {
      const picture = layFlowOut({ nodes, edges, direction }, measure);
      expect(faults(picture), `${count} ${direction}`).toEqual([]);
      expect(strays(picture), `${count} ${direction}`).toEqual([]);
    }
  }
});

test("links that lead around other boxes stay within the picture", () => {
  const nodes = ["a", "b", "c"].map((key) => ({ key, label: key }));
  const edges = ["ab", "bc", "ca", "ac", "ac"].map(([from = "", to = ""]) => ({ from, to }));
  expect(strays(layFlowOut({ nodes, edges, direction: "right" }, measure))).toEqual([]);
});

test("what neighbours say to each other fits between them", () => {
  const steps = [
    { from: "a", to: "b", label: "a long question about freight" },
    { from: "b", to: "b", label: "thinks" },
    { from: "b", to: "a", label: "yes" },
  ];
  // The question is 29 * 7 = 203 wide, which puts the centres at 37 and 264, 227 apart.
  const { actors, width } = laySequenceOut({ actors: { a: "A", b: "B" }, steps }, measure);
  const [first, second] = actors.map(({ x }) => x);
  expect((second ?? 0) - (first ?? 0)).toBeGreaterThan(measure("a long question about freight"));
  expect(width).toBeGreaterThan((second ?? 0) + measure("thinks"));
});

test("words are kept together, and what does not fit is cut", () => {
  expect(wrapText("one two three four", 56, 3, measure)).toEqual(["one two", "three", "four"]);
  // The last line takes all remaining words before it is cut: seven characters and the ellipsis
  // fill 56.
  expect(wrapText("one two three four", 56, 2, measure)).toEqual(["one two", "three f…"]);
  expect(wrapText("unbelievable", 56, 2, measure)).toEqual(["unbelie…"]);
  expect(wrapText("", 56, 2, measure)).toEqual([""]);
});
