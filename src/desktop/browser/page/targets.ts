import type { BrowserScreenshot } from "../../../host/tools/browser.ts";
import type { BrowserAction, ReferenceTarget } from "../../../host/tools/browser-action.ts";
import type { Point } from "../../../shell/contract.ts";
import type { Aim } from "./aim.ts";
import { frameGeometry, isTopmostAt } from "./frame-geometry.ts";
import type { ProtocolLink } from "./protocol-link.ts";
import { pagePoint } from "./screenshot.ts";
import type { BrowserFrame, TabReading } from "./tab-reading.ts";

const MAX_DEPTH = 5;

export type TargetAction = Extract<BrowserAction, { target: unknown }>;

/** What the agent has seen: it may act on nothing else. */
interface Seen {
  revision: number;
  reading: TabReading;
  /** The last picture of the page as it is. */
  screenshot: BrowserScreenshot | null;
  /**
   * Whether an element stands there as the agent was told, whatever goes on elsewhere. On a page with a clock nothing
   * else could ever be clicked: an agent needs seconds, and a person who is asked for leave as well.
   */
  isAsTold(target: ReferenceTarget): boolean;
}

/** Finds the frame of an action's target, and the place in it that the agent saw. */
export async function findTarget(
  link: ProtocolLink,
  { action, target, ...more }: TargetAction,
  { revision, reading, screenshot, isAsTold }: Seen,
  signal: AbortSignal,
): Promise<{ frame: BrowserFrame; aim: Aim }> {
  const isKnown = "ref" in target && isAsTold(target);
  if (target.revision !== revision && !isKnown) {
    throw new Error("Stale browser reference; read the page again");
  }
  if (!("ref" in target)) {
    const point = pagePoint(target, screenshot);
    const frame = await frameAt(link, point, reading, signal);
    return { frame, aim: { action, mutation: frame.page.mutation, point: toFrame(frame, point) } };
  }
  const { ref, frameId } = target;
  const frame = frameId === undefined ? reading.root : reading.frames.get(frameId);
  if (!frame) throw new Error("Stale browser frame; read the page again");
  const element = reading.elements.find((one) => one.ref === ref && one.frameId === frameId);
  if (!element) throw new Error("Stale browser reference; read the page again");
  const { x, y, width, height } = element.bounds;
  const point = toFrame(frame, { x: x + width / 2, y: y + height / 2 });
  const values = "values" in more ? { values: more.values } : {};
  const page = isKnown ? {} : { mutation: frame.page.mutation };
  return { frame, aim: { action, ...page, ref, point, ...values } };
}

/** Something in a frame around may lie over the target without the target's own frame knowing. */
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
    if (await hasMoved(link, frame, signal)) {
      throw new Error("Stale browser reference; read the page again");
    }
  }
}

/** The page around a frame may change as it likes while the frame stands where the agent saw it. */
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

/** The innermost frame that one sees at a point of the page. */
async function frameAt(
  link: ProtocolLink,
  point: Point,
  reading: TabReading,
  signal: AbortSignal,
): Promise<BrowserFrame> {
  let frame = reading.root;
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
    const inner = await findInner(frame, reading, async (child) => {
      const { x, y, width, height } = child.clip;
      const isOver = point.x >= x && point.y >= y && point.x < x + width && point.y < y + height;
      return isOver && isTopmost(link, child, point, signal);
    });
    if (!inner) return frame;
    frame = inner;
  }
  return frame;
}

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
