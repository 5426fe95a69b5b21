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
  const bounds: WindowOptions["bounds"] = {
    ...(isFiniteNumber(x) && { x }),
    ...(isFiniteNumber(y) && { y }),
    width: Math.max(MIN_WIDTH, width),
    height: Math.max(MIN_HEIGHT, height),
  };
  return isVisible(bounds, workAreas) ? bounds : usualBounds(workAreas);
}

/** On a small display the usual size would leave the lower part, where one writes, out of sight. */
function usualBounds([area]: Rect[]): WindowOptions["bounds"] {
  return {
    width: Math.max(MIN_WIDTH, Math.min(USUAL_WIDTH, area?.width ?? USUAL_WIDTH)),
    height: Math.max(MIN_HEIGHT, Math.min(USUAL_HEIGHT, area?.height ?? USUAL_HEIGHT)),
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

/** A window without a place is put where it can be seen; one that only touches a display can't be. */
function isVisible({ x, y, width, height }: WindowOptions["bounds"], workAreas: Rect[]): boolean {
  if (x === undefined || y === undefined) return true;
  return workAreas.some(
    (area) =>
      x + width > area.x && x < area.x + area.width && y + height > area.y && y < area.y + area.height,
  );
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);
