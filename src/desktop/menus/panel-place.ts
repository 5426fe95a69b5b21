/*
 * Places the tray's panel centred under its icon, or over it when the icon is in the lower half of
 * the nearest work area, and keeps it inside that area.
 */
import type { Rect, Size } from "../../shell/contract.ts";

const GAP = 6;
/** For an icon that does not report its position. */
export const NOWHERE: Rect = { x: 0, y: 0, width: 0, height: 0 };

/** The panel's position beside the icon, which may not report its own. */
export function panelPlace(icon: Rect, size: Size, areas: readonly Rect[]): { x: number; y: number } {
  const isPlaced = icon.width > 0 || icon.height > 0;
  const area = (isPlaced ? nearest(icon, areas) : areas[0]) ?? NOWHERE;
  const right = area.x + area.width - size.width - GAP;
  const bottom = area.y + area.height - size.height - GAP;
  // An icon at 1000 with width 24 and a panel of 306 give 1000 + 12 - 153 = 859.
  const x = icon.width === 0 ? right : Math.round(icon.x + icon.width / 2 - size.width / 2);
  const isAtFoot = icon.height > 0 && icon.y > area.y + area.height / 2;
  const y = isAtFoot ? icon.y - size.height - GAP : Math.max(area.y, icon.y + icon.height) + GAP;
  // The far edge is applied last, so it wins in an area too small for the panel.
  return { x: Math.min(Math.max(x, area.x + GAP), right), y: Math.min(Math.max(y, area.y + GAP), bottom) };
}

function nearest({ x, y }: Rect, areas: readonly Rect[]): Rect | undefined {
  // Zero inside the area, otherwise the way to its nearer edge.
  const outside = (value: number, start: number, length: number) =>
    Math.max(start - value, 0, value - (start + length));
  const distance = (area: Rect) =>
    Math.hypot(outside(x, area.x, area.width), outside(y, area.y, area.height));
  return areas.toSorted((one, other) => distance(one) - distance(other))[0];
}
