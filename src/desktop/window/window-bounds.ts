import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writePrivateFile } from "../../host/files/private-file.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import type { Rect, WindowOptions } from "../../shell/contract.ts";

export const MIN_WIDTH = 940;
export const MIN_HEIGHT = 600;
const USUAL_WIDTH = 1360;
const USUAL_HEIGHT = 900;

/** The window's last place, or the default size when that is unknown or on no display. */
export function readWindowBounds(folder: string, workAreas: Rect[]): WindowOptions["bounds"] {
  const saved = readSaved(folder);
  const { x, y, width, height } = saved ?? {};
  if (!isFiniteNumber(width) || !isFiniteNumber(height)) return usualBounds(workAreas);
  const size = { width: Math.max(MIN_WIDTH, width), height: Math.max(MIN_HEIGHT, height) };
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) {
    return { ...(isFiniteNumber(x) && { x }), ...(isFiniteNumber(y) && { y }), ...size };
  }
  const bounds = { x, y, ...size };
  const reached = workAreas.filter((area) => seenOn(bounds, area) > 0);
  return reached.length > 0 ? fitted(bounds, reached) : usualBounds(workAreas);
}

/** The default size, limited on small displays so that the console at the bottom stays visible. */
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

/** The part of a window on a display, in pixels. */
function seenOn(window: Rect, display: Rect): number {
  const width = Math.min(window.x + window.width, display.x + display.width) - Math.max(window.x, display.x);
  const height =
    Math.min(window.y + window.height, display.y + display.height) - Math.max(window.y, display.y);
  return Math.max(0, width) * Math.max(0, height);
}

/**
 * Moves a window into view, for instance when the large display on which it was is missing. It may cover several
 * displays as long as all of it is visible.
 */
function fitted(bounds: Rect, areas: Rect[]): Rect {
  const [area] = areas.toSorted((one, other) => seenOn(bounds, other) - seenOn(bounds, one));
  const seen = areas.reduce((sum, one) => sum + seenOn(bounds, one), 0);
  if (!area || seen >= bounds.width * bounds.height) return bounds;
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height);
  return {
    x: Math.max(area.x, Math.min(bounds.x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(bounds.y, area.y + area.height - height)),
    width,
    height,
  };
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);
