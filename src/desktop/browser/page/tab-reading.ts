/*
 * Reads a tab's top frame first, then walks the frames inside it and merges everything into one
 * result whose element boxes are in pixels of the top frame. A child's offset, scale and clip are
 * computed from its parent's, so a parent has to be read before its children. The walk fills a map
 * it shares with its caller, so the frames found before time runs out still count. A failure in
 * the top frame fails the whole reading, while one in an inner frame only leaves out that branch.
 */
import { asArray, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import { frameGeometry } from "./frame-geometry.ts";
import { hearNews } from "./news.ts";
import type { FrameWorld, ProtocolLink } from "./protocol-link.ts";
import { type Box, type ElementSummary, type PageReading, readPage } from "./read-page.ts";

const MAX_FRAMES = 20;
const MAX_DEPTH = 5;
const FRAMES_LIMIT_MS = 2000;
const MAX_ELEMENTS = 300;
const MAX_TEXT = 32_000;

/**
 * A frame that was read. Scale and position convert its pixels into those of the top frame; `clip` is its visible
 * part, in pixels of the top frame.
 */
export interface BrowserFrame extends FrameWorld {
  id: string;
  parent?: BrowserFrame;
  /** The frame's element in the surrounding frame. */
  owner?: { objectId: string; sessionId?: string | undefined };
  /** Whether it had the focus of the surrounding frame. */
  hasFocus?: boolean;
  page: PageReading;
  x: number;
  y: number;
  scaleX: number;
  scaleY: number;
  clip: Box;
}

/** The visible content of a tab with all its frames. */
export interface TabReading {
  root: BrowserFrame;
  /** By id; each frame comes after the one around it. */
  frames: ReadonlyMap<string, BrowserFrame>;
  text: string;
  /** Their positions are in pixels of the top frame. */
  elements: ElementSummary[];
  /** Changes whenever the content does. */
  stamp: string;
}

/** A frame without an address of its own belongs to the site around it. */
export const siteOf = ({ page, parent }: BrowserFrame): string => page.site || (parent ? siteOf(parent) : "");

interface FrameTree {
  id: string;
  parentId: string | null;
  /** Null when the tree ends at a frame of another site. */
  children: FrameTree[] | null;
}

export async function readTab(link: ProtocolLink, signal: AbortSignal): Promise<TabReading> {
  const tree = await frameTree(link, signal);
  const world = await link.world(tree.id, undefined, signal);
  const page = await link.run(world, readPage, [hearNews], signal);
  const clip = { x: 0, y: 0, ...page.viewport };
  const root: BrowserFrame = { ...world, id: tree.id, page, x: 0, y: 0, scaleX: 1, scaleY: 1, clip };
  const frames = new Map([[root.id, root]]);
  // Frames of other sites may be missing from the top frame's tree, so their sessions are a reason
  // to walk too.
  if (tree.children?.length || link.frameSessions.size > 0) {
    link.releaseOwners();
    await new FrameWalk(link, frames, signal).visitAll(tree, root);
  }
  return joined(root, frames);
}

/** Reads one frame after the other within a time limit. Frames that disappear or hang are left out. */
class FrameWalk {
  readonly #link: ProtocolLink;
  readonly #frames: Map<string, BrowserFrame>;
  readonly #signal: AbortSignal;
  readonly #end = Date.now() + FRAMES_LIMIT_MS;

  constructor(link: ProtocolLink, frames: Map<string, BrowserFrame>, signal: AbortSignal) {
    this.#link = link;
    this.#frames = frames;
    this.#signal = signal;
  }

  async visitAll(tree: FrameTree, root: BrowserFrame): Promise<void> {
    const walk = async () => {
      for (const child of tree.children ?? []) await this.#visit(child, root, 1);
      await this.#visitOtherSites(root);
    };
    let timer: NodeJS.Timeout | undefined;
    const timeUp = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, FRAMES_LIMIT_MS);
    });
    // The check of #end only works between frames. This race also ends the wait when a single call
    // never answers.
    await Promise.race([walk(), timeUp]).finally(() => clearTimeout(timer));
  }

  /** Frames of other sites are in separate trees, each with the id of the frame around it. */
  async #visitOtherSites(root: BrowserFrame): Promise<void> {
    const trees: FrameTree[] = [];
    for (const sessionId of [...this.#link.frameSessions.values()].slice(0, MAX_FRAMES)) {
      const tree = await this.#attempt(() => frameTree(this.#link, this.#signal, sessionId));
      if (tree) trees.push(tree);
    }
    // The trees come in any order, so one may precede the tree around it. With B inside A and the
    // list [B, A], the first pass skips B and reads A, and the second reads B. A pass that places
    // nothing new ends the loop.
    for (let pass = 0, found = true; pass < MAX_DEPTH && found; pass++) {
      found = false;
      for (const tree of trees) {
        if (this.#frames.has(tree.id)) continue;
        // The top frame is the parent only when neither source names one. A tree whose named
        // parent hasn't been read is passed over instead of being placed wrongly.
        const parentId = tree.parentId ?? this.#link.frameParents.get(tree.id) ?? root.id;
        const parent = this.#frames.get(parentId);
        if (parent) await this.#visit(tree, parent, depthOf(parent) + 1);
        found ||= this.#frames.has(tree.id);
      }
    }
  }

  async #visit(tree: FrameTree, parent: BrowserFrame, depth: number): Promise<void> {
    // The map already holds the top frame, so at most 19 others are started. Depth 5 is still
    // read, 6 isn't.
    const isFull = this.#frames.size >= MAX_FRAMES || depth > MAX_DEPTH;
    if (isFull || Date.now() >= this.#end || this.#frames.has(tree.id)) return;
    const frame = await this.#attempt(() => readFrame(this.#link, tree.id, parent, this.#signal));
    if (!frame) return;
    // Set before the children are visited: they come later in the map, which keeps its order of
    // insertion.
    this.#frames.set(tree.id, frame);
    const isElsewhere = frame.sessionId !== parent.sessionId;
    // A tree without a list of children may end at a frame that runs in another session, so that
    // session is asked for the rest. For a frame in its parent's session this yields false, which
    // the loop below treats as an empty list.
    const children =
      tree.children ??
      (isElsewhere &&
        (await this.#attempt(() => frameTree(this.#link, this.#signal, frame.sessionId)))?.children) ??
      [];
    for (const child of children || []) await this.#visit(child, frame, depth + 1);
  }

  async #attempt<Answer>(step: () => Promise<Answer>): Promise<Answer | null> {
    try {
      return await step();
    } catch {
      return null;
    }
  }
}

async function readFrame(
  link: ProtocolLink,
  id: string,
  parent: BrowserFrame,
  signal: AbortSignal,
): Promise<BrowserFrame | null> {
  // The frame's element lives in the surrounding document, so it is looked up and called in the
  // parent's session, not in the frame's own.
  const owner = { objectId: await link.ownerOf(id, parent, signal), sessionId: parent.sessionId };
  const place = await link.callOn(owner, frameGeometry, [], signal);
  if (!place || !(place.width > 0 && place.height > 0)) return null;
  // With a parent at x 100 and scale 0.5, an element at x 40 and 300 wide starts at 120 and is 150
  // wide in the top frame.
  const [x, y] = [parent.x + place.x * parent.scaleX, parent.y + place.y * parent.scaleY];
  const [width, height] = [place.width * parent.scaleX, place.height * parent.scaleY];
  // Cutting with the parent's clip, itself already cut, keeps a deep frame within every frame
  // around it. One that is wholly out of view is dropped before its page is read.
  const clip = overlap({ x, y, width, height }, parent.clip);
  if (!clip) return null;
  const world = await link.world(id, link.frameSessions.get(id) ?? parent.sessionId, signal);
  const page = await link.run(world, readPage, [hearNews], signal);
  const { viewport } = page;
  if (!(viewport.width > 0 && viewport.height > 0)) return null;
  // A frame 150 wide in the top frame with a viewport of 300 gets scale 0.5, which includes the
  // scales of the frames around it.
  const [scaleX, scaleY] = [width / viewport.width, height / viewport.height];
  return { ...world, id, parent, owner, hasFocus: place.hasFocus, page, x, y, scaleX, scaleY, clip };
}

async function frameTree(link: ProtocolLink, signal: AbortSignal, sessionId?: string): Promise<FrameTree> {
  const { frameTree: tree } = await link.command("Page.getFrameTree", {}, signal, sessionId);
  return readTree(tree);
}

function readTree(value: unknown): FrameTree {
  const tree = asRecord(value);
  const frame = asRecord(tree?.frame);
  const children = asArray(tree?.childFrames)?.map(readTree) ?? null;
  return { id: str(frame?.id), parentId: asString(frame?.parentId), children };
}

function joined(root: BrowserFrame, frames: ReadonlyMap<string, BrowserFrame>): TabReading {
  // The top frame's elements are all kept, even beyond MAX_ELEMENTS, and get no frameId here. The
  // limit only stops adding those of inner frames.
  const elements = [...root.page.elements];
  const stamps: unknown[] = [];
  const texts: string[] = [];
  for (const frame of frames.values()) {
    const { id, page, x, y, scaleX, scaleY, clip } = frame;
    texts.push(page.text);
    // Takes the full text and elements from before the limits below, so a change in a part that is
    // cut off still changes the stamp, as does a frame that moves.
    stamps.push([id, page.state, page.text, page.elements, x, y, scaleX, scaleY, clip]);
    if (frame === root) continue;
    for (const element of page.elements) {
      if (elements.length >= MAX_ELEMENTS) break;
      // Only the visible part remains, so the middle of these bounds, where findTarget aims, lies
      // inside the clip.
      const bounds = overlap(toTop(frame, element.bounds), clip);
      if (bounds) elements.push({ ...element, bounds, frameId: id });
    }
  }
  const text = texts.join("\n").slice(0, MAX_TEXT);
  return { root, frames, text, elements, stamp: JSON.stringify(stamps) };
}

const depthOf = (frame: BrowserFrame): number => (frame.parent ? depthOf(frame.parent) + 1 : 0);

function toTop({ x, y, scaleX, scaleY }: BrowserFrame, box: Box): Box {
  return {
    x: x + box.x * scaleX,
    y: y + box.y * scaleY,
    width: box.width * scaleX,
    height: box.height * scaleY,
  };
}

/**
 * Boxes that only touch don't overlap: 0 to 100 and 100 to 150 give width 0, hence null.
 */
function overlap(one: Box, other: Box): Box | null {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)];
  const width = Math.min(one.x + one.width, other.x + other.width) - x;
  const height = Math.min(one.y + one.height, other.y + other.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}
