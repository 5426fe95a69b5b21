import { Graph, layout } from "@dagrejs/dagre";
import type { FlowDiagramBlock, FlowEdge, FlowNode } from "../../../shared/whiteboard/whiteboard-document.ts";
import { type Measure, wrapText } from "./text-lines.ts";

export const LINE_HEIGHT = 16;
const PADDING = { x: 14, y: 9 };
const LEAST_WIDTH = 64;
const LINE_WIDTH = 152;
const MOST_LINES = 4;
const LABEL_WIDTH = 130;
/**
 * Finding a way round all boxes for every link takes longer than anybody waits in a large diagram. There only as many
 * links as hold it together decide where its boxes stand, and the others are drawn straight.
 */
const MOST_ROUTED = 40;

interface Point {
  x: number;
  y: number;
}

/** A box around its centre. */
export interface Box extends Point {
  node: FlowNode;
  lines: string[];
  width: number;
  height: number;
}

export interface Link {
  edge: FlowEdge;
  path: string;
  /** Where its label stands. */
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
  { nodes, edges, direction }: Pick<FlowDiagramBlock, "nodes" | "edges" | "direction">,
  measure: Measure,
): FlowPicture {
  const isLarge = edges.length > MOST_ROUTED;
  const routed = new Set(isLarge ? holding(nodes, edges) : edges);
  const graph = new Graph({ multigraph: true });
  graph.setGraph({
    rankdir: direction === "right" ? "LR" : "TB",
    ...{ nodesep: 24, edgesep: 16, ranksep: 36, marginx: 1, marginy: 1 },
  });
  const boxes = new Map(nodes.map((node) => [node.key, boxOf(node, measure)]));
  for (const [key, { width, height }] of boxes) graph.setNode(key, { width, height });
  const labels = edges.map(({ label = "" }) => wrapText(label, LABEL_WIDTH, 1, measure)[0] ?? "");
  for (const [index, edge] of edges.entries()) {
    if (!routed.has(edge)) continue;
    const label = labels[index] ?? "";
    const size =
      label === "" ? {} : { width: measure(label) + 8, height: LINE_HEIGHT, labelpos: "c" as const };
    graph.setEdge(edge.from, edge.to, size, String(index));
  }
  layout(graph, { disableOptimalOrderHeuristic: isLarge });

  for (const [key, box] of boxes) {
    const { x = 0, y = 0 } = graph.node(key);
    Object.assign(box, { x, y });
  }
  const links = edges.map((edge, index): Link => {
    const placed = routed.has(edge) ? graph.edge(edge.from, edge.to, String(index)) : undefined;
    const points = placed?.points ?? directWay(boxes.get(edge.from), boxes.get(edge.to));
    const middle = placed?.x === undefined ? middleOf(points) : { x: placed.x, y: placed.y ?? 0 };
    return { edge, path: smoothPath(points), middle, label: labels[index] ?? "" };
  });
  const { width = 0, height = 0 } = graph.graph();
  return { width, height, boxes: [...boxes.values()], links };
}

function boxOf(node: FlowNode, measure: Measure): Box {
  const lines = wrapText(node.label || node.key, LINE_WIDTH, MOST_LINES, measure);
  const text = Math.max(...lines.map(measure));
  // The sign of a file stands in the corner.
  const sign = node.path === undefined ? 0 : LINE_HEIGHT;
  const width = Math.max(LEAST_WIDTH, text + 2 * PADDING.x + sign);
  return { node, lines, x: 0, y: 0, width, height: lines.length * LINE_HEIGHT + 2 * PADDING.y };
}

/** The first links that lead to every box that can be reached at all. */
function holding(nodes: readonly FlowNode[], edges: readonly FlowEdge[]): FlowEdge[] {
  const groups = new Map(nodes.map(({ key }) => [key, [key]]));
  return edges.filter(({ from, to }) => {
    const [one = [], other = []] = [groups.get(from), groups.get(to)];
    if (one === other) return false;
    one.push(...other);
    for (const key of other) groups.set(key, one);
    return true;
  });
}

/** From border to border on the line between two centres; a loop at the side for a box that leads to itself. */
function directWay(from: Box | undefined, to: Box | undefined): Point[] {
  if (!from || !to) return [];
  if (from === to) {
    const side = from.x + from.width / 2;
    return [-6, -12, 12, 6].map((down, index) => ({
      ...{ x: side + (index === 1 || index === 2 ? 22 : 0), y: from.y + down },
    }));
  }
  return [borderPoint(from, to), borderPoint(to, from)];
}

function borderPoint(box: Box, towards: Point): Point {
  const [dx, dy] = [towards.x - box.x, towards.y - box.y];
  const part = Math.min(box.width / 2 / Math.abs(dx || 1e-6), box.height / 2 / Math.abs(dy || 1e-6));
  return { x: box.x + dx * part, y: box.y + dy * part };
}

function middleOf(points: readonly Point[]): Point {
  const [first = { x: 0, y: 0 }, last = first] = [points[0], points.at(-1)];
  return { x: (first.x + last.x) / 2, y: (first.y + last.y) / 2 };
}

/** Through the middles between the points, bent towards the points themselves. */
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
