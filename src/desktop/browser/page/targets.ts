import type { BrowserScreenshot } from "../../../host/tools/browser.ts";
import type { BrowserAction, CoordinateTarget, ReferenceTarget } from "../../../host/tools/browser-action.ts";
import type { Point } from "../../../shell/contract.ts";
import type { Aim } from "./aim.ts";
import { frameGeometry, isTopmostAt } from "./frame-geometry.ts";
import type { ProtocolLink } from "./protocol-link.ts";
import { pagePoint } from "./screenshot.ts";
import type { BrowserFrame, TabReading } from "./tab-reading.ts";

const MAX_DEPTH = 5;
export const STALE = "Stale browser reference; read the page again";

export type TargetAction = Extract<BrowserAction, { target: unknown }>;

/** What the agent has seen, since it may only act on that. */
interface Seen {
  reading: TabReading;
  /** Whether an element is still as it was described to the agent. */
  isAsTold(target: ReferenceTarget): boolean;
  /** The last screenshot, if it still shows the present page. */
  pictureFor(target: CoordinateTarget): BrowserScreenshot | null;
}

/** Finds the frame of an action's target, and the position that the agent saw. */
export async function findTarget(
  link: ProtocolLink,
  { action, target, ...more }: TargetAction,
  { reading, isAsTold, pictureFor }: Seen,
  signal: AbortSignal,
): Promise<{ frame: BrowserFrame; aim: Aim }> {
  if (!("ref" in target)) {
    const point = pagePoint(target, pictureFor(target));
    const frame = await frameAt(link, point, reading, signal);
    return { frame, aim: { action, point: toFrame(frame, point) } };
  }
  const { ref, frameId } = target;
  const frame = frameId === undefined ? reading.root : reading.frames.get(frameId);
  if (!frame) throw new Error("Stale browser frame; read the page again");
  const element = reading.elements.find((one) => one.ref === ref && one.frameId === frameId);
  if (!element || !isAsTold(target)) throw new Error(STALE);
  const { x, y, width, height } = element.bounds;
  const point = toFrame(frame, { x: x + width / 2, y: y + height / 2 });
  const values = "values" in more ? { values: more.values } : {};
  return { frame, aim: { action, ref, point, ...values } };
}

/** Throws when an element of a surrounding frame covers the target, which the target's own frame can't notice. */
export async function ensureUncovered(
  link: ProtocolLink,
  target: BrowserFrame,
  point: Point,
  signal: AbortSignal,
): Promise<void> {
  for (let frame = target; frame.parent; frame = frame.parent) {
    if (!(await isTopmost(link, frame, point, signal))) {
      throw new Error("Browser frame is covered by another element");
    }
    if (await hasMoved(link, frame, signal)) throw new Error("Browser frame moves too fast");
  }
}

/** Whether the frame has moved since the agent saw it. Other changes around it don't matter. */
async function hasMoved(link: ProtocolLink, frame: BrowserFrame, signal: AbortSignal): Promise<boolean> {
  const { parent, owner } = frame;
  if (!parent || !owner) return false;
  const place = await link.callOn(owner, frameGeometry, [], signal);
  if (!place) return true;
  const { x, y } = toTop(parent, place);
  return Math.abs(x - frame.x) > 1 || Math.abs(y - frame.y) > 1;
}

/** The first frame inside another one that passes a test. */
export async function findInner(
  outer: BrowserFrame,
  { frames }: TabReading,
  test: (frame: BrowserFrame) => Promise<boolean>,
): Promise<BrowserFrame | undefined> {
  for (const frame of frames.values()) if (frame.parent === outer && (await test(frame))) return frame;
  return undefined;
}

/** The innermost visible frame at a point of the page. */
export async function frameAt(
  link: ProtocolLink,
  point: Point,
  reading: TabReading,
  signal: AbortSignal,
): Promise<BrowserFrame> {
  let frame = reading.root;
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
    const inner = await findInner(frame, reading, async (child) => {
      return isOver(child, point) && isTopmost(link, child, point, signal);
    });
    if (!inner) return frame;
    frame = inner;
  }
  return frame;
}

/** Whether a visible part of the frame may be at a point of the page. */
const isOver = ({ clip: { x, y, width, height } }: BrowserFrame, point: Point): boolean =>
  point.x >= x && point.y >= y && point.x < x + width && point.y < y + height;

async function isTopmost(
  link: ProtocolLink,
  { parent, owner }: BrowserFrame,
  point: Point,
  signal: AbortSignal,
): Promise<boolean> {
  if (!parent || !owner) return true;
  const { x, y } = toFrame(parent, point);
  return link.callOn(owner, isTopmostAt, [x, y], signal);
}

/** From pixels of the top frame to those of a frame, and back. */
const toFrame = ({ x, y, scaleX, scaleY }: BrowserFrame, point: Point): Point => ({
  x: (point.x - x) / scaleX,
  y: (point.y - y) / scaleY,
});

export const toTop = ({ x, y, scaleX, scaleY }: BrowserFrame, point: Point): Point => ({
  x: x + point.x * scaleX,
  y: y + point.y * scaleY,
});
