import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writePrivateFile } from "../../host/files/private-file.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import type { Rect, WindowOptions } from "../../shell/contract.ts";

export const MIN_WIDTH = 940;
export const MIN_HEIGHT = 600;
const USUAL_WIDTH = 1360;
const USUAL_HEIGHT = 900;

/** Where the window stood last time, or the usual size when that can't be told or is on no display. */
export function readWindowBounds(folder: string, workAreas: Rect[]): WindowOptions["bounds"] {
  const saved = readSaved(folder);
  const { x, y, width, height } = saved ?? {};
  if (!isFiniteNumber(width) || !isFiniteNumber(height)) return usualBounds(workAreas);
  const size = { width: Math.max(MIN_WIDTH, width), height: Math.max(MIN_HEIGHT, height) };
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) {
    return { ...(isFiniteNumber(x) && { x }), ...(isFiniteNumber(y) && { y }), ...size };
  }
  const bounds = { x, y, ...size };
  const reached = workAreas.filter((area) => overlaps(bounds, area));
  return reached.length > 0 ? fitted(bounds, reached) : usualBounds(workAreas);
}

/** On a small display the usual size would leave the lower part, where one writes, out of sight. */
function usualBounds([area]: Rect[]): WindowOptions["bounds"] {
  return {
    width: Math.min(USUAL_WIDTH, area?.width ?? USUAL_WIDTH),
    height: Math.min(USUAL_HEIGHT, area?.height ?? USUAL_HEIGHT),
  };
}

export function writeWindowBounds(folder: string, bounds: Rect): void {
  const file = join(folder, "window-bounds.json");
  const { x, y, width, height } = bounds;
  try {
    mkdirSync(folder, { recursive: true });
    writePrivateFile(file, `${JSON.stringify({ x, y, width, height }, null, 2)}\n`);
  } catch (error) {
    console.error("[desktop] could not save window bounds:", error);
  }
}

function readSaved(folder: string): Record<string, unknown> | null {
  try {
    return asRecord(JSON.parse(readFileSync(join(folder, "window-bounds.json"), "utf8")));
  } catch {
    return null;
  }
}

/** Those that only touch don't. */
function overlaps(one: Rect, other: Rect): boolean {
  return (
    one.x + one.width > other.x &&
    one.x < other.x + other.width &&
    one.y + one.height > other.y &&
    one.y < other.y + other.height
  );
}

/** Without the large display that it stood on, the window's buttons and the console would be out of sight. */
function fitted(bounds: Rect, areas: Rect[]): Rect {
  const left = Math.min(...areas.map(({ x }) => x));
  const top = Math.min(...areas.map(({ y }) => y));
  const right = Math.max(...areas.map(({ x, width }) => x + width));
  const bottom = Math.max(...areas.map(({ y, height }) => y + height));
  const width = Math.min(bounds.width, right - left);
  const height = Math.min(bounds.height, bottom - top);
  return {
    x: Math.max(left, Math.min(bounds.x, right - width)),
    y: Math.max(top, Math.min(bounds.y, bottom - height)),
    width,
    height,
  };
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);
