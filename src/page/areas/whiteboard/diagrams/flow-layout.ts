import { Graph, layout } from "@dagrejs/dagre";
import type {
  FlowDiagramBlock,
  FlowEdge,
  FlowNode,
} from "../../../../shared/whiteboard/whiteboard-document.ts";
import { type Measure, wrapText } from "./text-lines.ts";

export const LINE_HEIGHT = 16;
const PADDING = { x: 14, y: 9 };
const LEAST_WIDTH = 64;
const LINE_WIDTH = 152;
const MOST_LINES = 4;
const LABEL_WIDTH = 130;
/**
 * Larger diagrams are laid out in rows with straight links, since finding a way around all boxes would take too long.
 */
const MOST_ROUTED = 40;
const GAP = { x: 24, y: 52 };
/** Room for the thickness of lines. */
const MARGIN = 1;

interface Point {
  x: number;
  y: number;
}

/** A box; the point is its centre. */
export interface Box extends Point {
  node: FlowNode;
  lines: string[];
  width: number;
  height: number;
}

/** The points through which a link leads, and the position of its label. */
interface Way {
  points: readonly Point[];
  middle: Point;
}

interface Link {
  edge: FlowEdge;
  path: string;
  middle: Point;
  label: string;
}

export interface FlowPicture {
  width: number;
  height: number;
  boxes: Box[];
  links: Link[];
}

export function layFlowOut(
  { nodes, edges, direction = "down" }: Pick<FlowDiagramBlock, "nodes" | "edges" | "direction">,
  measure: Measure,
): FlowPicture {
  const boxes = new Map(nodes.map((node) => [node.key, boxOf(node, measure)]));
  const links = edges.map((edge) => ({
    edge,
    label: wrapText(edge.label ?? "", LABEL_WIDTH, 1, measure)[0] ?? "",
  }));
  const place = edges.length > MOST_ROUTED ? placeInRows : placeWithWays;
  const ways = place(boxes, links, direction, measure);
  // Links may lead around all boxes, so they count for the picture's size too.
  const area = [
    ...[...boxes.values()].flatMap(cornersOf),
    ...ways.flatMap(({ points, middle }, index) => {
      const width = measure(links[index]?.label ?? "");
      return [...points, ...cornersOf({ ...middle, width, height: LINE_HEIGHT })];
    }),
  ];
  const [xs, ys] = [area.map(({ x }) => x), area.map(({ y }) => y)];
  const [left, top] = [Math.min(...xs) - MARGIN, Math.min(...ys) - MARGIN];
  const moved = ({ x, y }: Point): Point => ({ x: x - left, y: y - top });
  return {
    width: Math.max(...xs) - left + MARGIN,
    height: Math.max(...ys) - top + MARGIN,
    boxes: [...boxes.values()].map((box) => ({ ...box, ...moved(box) })),
    links: ways.flatMap(({ points, middle }, index) => {
      const link = links[index];
      return link ? { ...link, path: smoothPath(points.map(moved)), middle: moved(middle) } : [];
    }),
  };
}

/** Places the boxes, and answers a way for each link. */
type Place = (
  boxes: ReadonlyMap<string, Box>,
  links: readonly Pick<Link, "edge" | "label">[],
  direction: "right" | "down",
  measure: Measure,
) => Way[];

const placeWithWays: Place = (boxes, links, direction, measure) => {
  const graph = new Graph({ multigraph: true });
  graph.setGraph({
    rankdir: direction === "right" ? "LR" : "TB",
    ...{ nodesep: GAP.x, edgesep: 16, ranksep: 36 },
  });
  for (const [key, { width, height }] of boxes) graph.setNode(key, { width, height });
  for (const [index, { edge, label }] of links.entries()) {
    const size = { width: measure(label) + 8, height: LINE_HEIGHT, labelpos: "c" as const };
    graph.setEdge(edge.from, edge.to, label === "" ? {} : size, String(index));
  }
  layout(graph);
  for (const [key, box] of boxes) {
    const { x = 0, y = 0 } = graph.node(key);
    Object.assign(box, { x, y });
  }
  return links.map(({ edge: { from, to } }, index) => {
    const { points: found = [], x, y = 0 } = graph.edge(from, to, String(index));
    // The library leaves room for a loop, but draws a line across it.
    const points = from === to ? directWay(boxes.get(from), boxes.get(to), direction) : found;
    return { points, middle: x === undefined ? middleOf(points) : { x, y } };
  });
};

/** Puts each box into the row after the first box that leads to it. */
const placeInRows: Place = (boxes, links, direction) => {
  const isDown = direction === "down";
  const rows = rowsOf([...boxes.keys()], links).map((keys) => keys.flatMap((key) => boxes.get(key) ?? []));
  let across = 0;
  for (const row of rows) {
    const depth = Math.max(...row.map(({ width, height }) => (isDown ? height : width)));
    let along = 0;
    for (const box of row) {
      const size = isDown ? box.width : box.height;
      const [middle, line] = [along + size / 2, across + depth / 2];
      Object.assign(box, isDown ? { x: middle, y: line } : { x: line, y: middle });
      along += size + GAP.x;
    }
    across += depth + GAP.y;
  }
  return links.map(({ edge: { from, to } }) => {
    const points = directWay(boxes.get(from), boxes.get(to), direction);
    return { points, middle: middleOf(points) };
  });
};

/** Starts with boxes to which no link leads; in a circle, with the first box. */
function rowsOf(keys: readonly string[], links: readonly Pick<Link, "edge">[]): string[][] {
  const next = new Map(keys.map((key): [string, string[]] => [key, []]));
  for (const { edge } of links) next.get(edge.from)?.push(edge.to);
  const led = new Set(links.map(({ edge }) => edge.to));
  const rows: string[][] = [];
  const placed = new Map<string, number>();
  const place = (key: string, row: number) => {
    if (placed.has(key)) return false;
    placed.set(key, row);
    rows[row] = [...(rows[row] ?? []), key];
    return true;
  };
  for (const start of [...keys.filter((key) => !led.has(key)), ...keys]) {
    const reached = place(start, 0) ? [start] : [];
    for (const key of reached) {
      const row = (placed.get(key) ?? 0) + 1;
      reached.push(...(next.get(key) ?? []).filter((to) => place(to, row)));
    }
  }
  return rows;
}

function boxOf(node: FlowNode, measure: Measure): Box {
  const lines = wrapText(node.label || node.key, LINE_WIDTH, MOST_LINES, measure);
  const text = Math.max(...lines.map(measure));
  // Room for the file's symbol in the corner.
  const sign = node.path === undefined ? 0 : LINE_HEIGHT;
  const width = Math.max(LEAST_WIDTH, text + 2 * PADDING.x + sign);
  return { node, lines, x: 0, y: 0, width, height: lines.length * LINE_HEIGHT + 2 * PADDING.y };
}

/** A loop's points: how far along the box's side, and how far from it. */
const LOOP = [
  [-6, 0],
  [-12, 22],
  [12, 22],
  [6, 0],
] as const;

/**
 * A straight line between two boxes' borders; for a box that leads to itself, a loop at a side where no link goes on.
 */
function directWay(from: Box | undefined, to: Box | undefined, direction: "right" | "down"): Point[] {
  if (!from || !to) return [];
  if (from === to) {
    const { x, y, width, height } = from;
    return LOOP.map(([along, away]) =>
      direction === "down"
        ? { x: x + width / 2 + away, y: y + along }
        : { x: x + along, y: y + height / 2 + away },
    );
  }
  return [borderPoint(from, to), borderPoint(to, from)];
}

function borderPoint(box: Box, towards: Point): Point {
  const [dx, dy] = [towards.x - box.x, towards.y - box.y];
  const part = Math.min(box.width / 2 / Math.abs(dx || 1e-6), box.height / 2 / Math.abs(dy || 1e-6));
  return { x: box.x + dx * part, y: box.y + dy * part };
}

function cornersOf({ x, y, width, height }: Point & { width: number; height: number }): Point[] {
  return [-0.5, 0.5].map((half) => ({ x: x + half * width, y: y + half * height }));
}

function middleOf(points: readonly Point[]): Point {
  const [first = { x: 0, y: 0 }, last = first] = [points[0], points.at(-1)];
  return { x: (first.x + last.x) / 2, y: (first.y + last.y) / 2 };
}

/** A curve through the midpoints between the points, bent towards the points. */
function smoothPath(points: readonly Point[]): string {
  const [first, ...rest] = points;
  const last = rest.pop();
  if (!first || !last) return "";
  const at = ({ x, y }: Point) => `${Math.round(x * 10) / 10} ${Math.round(y * 10) / 10}`;
  const bends = rest.map((point, index) => {
    const next = rest[index + 1];
    return `Q${at(point)} ${at(next ? middleOf([point, next]) : last)}`;
  });
  return `M${at(first)}${bends.length > 0 ? bends.join("") : `L${at(last)}`}`;
}
