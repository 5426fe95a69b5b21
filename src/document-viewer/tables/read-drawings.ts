import { DOCUMENT_PREVIEW_LIMITS } from "../../shared/documents/documents.ts";
import type { Chart, Drawing } from "./drawings.ts";
import { packageParts } from "./package-parts.ts";
import { type ChartBook, readChart } from "./read-chart.ts";
import type { Grid, Sheet } from "./read-workbook.ts";
import { nodeAt, nodesIn, type XmlNode, xmlTree } from "./read-xml.ts";

const { maxSheetRows, maxSheetColumns } = DOCUMENT_PREVIEW_LIMITS;
/** For each sheet. */
const [MAX_DRAWINGS, MAX_CHARTS] = [1000, 50];
/** Sizes are stored in units of which so many make a pixel. */
const PIXEL = 9525;
/** More than a screen has room for. */
const [MAX_SIDE, MAX_TRACKS] = [2000, 1000];
/** For a chart that fills a sheet of its own, which some programs store without a size. */
const [SHEET_WIDTH, SHEET_HEIGHT] = [976, 638];

export interface SheetDrawings {
  drawings: Drawing[];
  /** What the sheet has besides, but can't be drawn. */
  missing: ("chart" | "picture")[];
}

/** Reads the charts and pictures of any sheet. */
export function drawingReader(bytes: ArrayBuffer, book: ChartBook): (sheet: Sheet) => Promise<SheetDrawings> {
  const { read, readBytes, relations } = packageParts(bytes);
  // Several drawings may show the same part, which is read once.
  const contents = new Map<string, Promise<Chart | Blob | undefined>>();
  const contentOf = (path: string, isChart: boolean) => {
    const load = async () => (isChart ? readChart((await read(path)) ?? "", book) : readBytes(path));
    const content = contents.get(path) ?? load().catch(() => undefined);
    contents.set(path, content);
    return content;
  };
  return async ({ drawing: path, grid }) => {
    const found: SheetDrawings = { drawings: [], missing: [] };
    if (!path) return found;
    const [xml = "", targets] = await Promise.all([read(path), relations(path)]);
    const anchors =
      nodeAt(xmlTree(xml), "wsDr")?.children.filter(({ name }) => name.endsWith("Anchor")) ?? [];
    let charts = 0;
    for (const anchor of anchors) {
      const [frame, ...others] = nodesIn(anchor, "graphicFrame", "pic");
      if (!frame) continue;
      const isChart = frame.name === "graphicFrame";
      const [source] = isChart ? nodesIn(frame, "chart") : nodesIn(frame, "blip");
      const target = targets.get(source?.attribute(isChart ? "id" : "embed"));
      if (isChart) charts++;
      const isRoom = others.length === 0 && found.drawings.length < MAX_DRAWINGS && charts <= MAX_CHARTS;
      const place = placeOf(anchor, grid);
      const isNear = place.row < maxSheetRows && place.column < maxSheetColumns;
      const content = target && isRoom && isNear ? await contentOf(target, isChart) : undefined;
      const [about] = nodesIn(frame, "cNvPr");
      const description = about?.attribute("descr") ?? "";
      if (content) found.drawings.push({ ...place, description, content });
      // Other frames are diagrams and the like.
      else if (source) found.missing.push(isChart ? "chart" : "picture");
    }
    return found;
  };
}

function placeOf(anchor: XmlNode, grid: Grid): Omit<Drawing, "description" | "content"> {
  const number = (path: string, unit = 1) => Number(nodeAt(anchor, path)?.text) / unit || 0;
  const pixels = (path: string, name: string) => Number(nodeAt(anchor, path)?.attribute(name)) / PIXEL || 0;
  const [row, column] = [number("from/row"), number("from/col")];
  const left = bounded(number("from/colOff", PIXEL) + pixels("pos", "x"));
  const top = bounded(number("from/rowOff", PIXEL) + pixels("pos", "y"));
  const width = (at: number) => grid.columnWidths[at] ?? grid.columnWidth;
  const height = (at: number) => grid.rowHeights.get(at) ?? grid.rowHeight;
  const hasEnd = nodeAt(anchor, "to") !== undefined;
  const isAlone = anchor.name === "absoluteAnchor";
  const across = hasEnd
    ? between(column, left, number("to/col"), number("to/colOff", PIXEL), width)
    : pixels("ext", "cx") || (isAlone ? SHEET_WIDTH : 0);
  const down = hasEnd
    ? between(row, top, number("to/row"), number("to/rowOff", PIXEL), height)
    : pixels("ext", "cy") || (isAlone ? SHEET_HEIGHT : 0);
  return {
    ...{ row, column, left, top },
    ...{ width: bounded(across), height: bounded(down) },
    rows: tracksIn(row, top + bounded(down), height),
    columns: tracksIn(column, left + bounded(across), width),
  };
}

const bounded = (length: number) => Math.min(MAX_SIDE, Math.max(0, length));

type SizeAt = (track: number) => number;

/** The distance between two places, each within a row or column. */
function between(first: number, start: number, last: number, end: number, sizeAt: SizeAt): number {
  let length = end - start;
  for (let at = first; at < Math.min(last, first + MAX_TRACKS); at++) length += sizeAt(at);
  return length;
}

/** How many rows or columns a length covers from the beginning of one on. */
function tracksIn(first: number, length: number, sizeAt: SizeAt): number {
  let rest = length;
  let at = first;
  while (rest > sizeAt(at) && at < first + MAX_TRACKS) rest -= sizeAt(at++);
  return at - first + Math.min(1, rest / Math.max(1, sizeAt(at)));
}
