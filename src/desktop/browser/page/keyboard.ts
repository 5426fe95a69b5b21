import { focusedField, hasFocus } from "./frame-geometry.ts";
import { readKeyPress, selectAllEvents } from "./key-press.ts";
import type { ProtocolLink } from "./protocol-link.ts";
import { type BrowserFrame, siteOf, type TabReading } from "./tab-reading.ts";
import { findInner } from "./targets.ts";

const MAX_DEPTH = 5;

/** The site that got the keys when the page was read, if that was a frame's and not the page's own. */
export function otherSiteAtKeyboard({ root, frames }: TabReading): string | undefined {
  const focused = [...frames.values()].reduce(
    (outer, frame) => (frame.parent === outer && frame.hasFocus ? frame : outer),
    root,
  );
  return siteOf(focused) === siteOf(root) ? undefined : siteOf(focused);
}

/** Replaces the text of the focused field. */
export async function replaceText(
  link: ProtocolLink,
  text: string,
  reading: TabReading,
  signal: AbortSignal,
): Promise<void> {
  const { sessionId } = await writableFrame(link, reading, signal);
  await link.input("Input.dispatchKeyEvent", selectAllEvents, signal, sessionId);
  if (text === "") {
    await pressKey(link, "Backspace", reading, signal);
    return;
  }
  // The page may have moved the focus.
  await writableFrame(link, reading, signal);
  await link.input("Input.insertText", [{ text }], signal, sessionId);
}

export async function pressKey(
  link: ProtocolLink,
  key: string,
  reading: TabReading,
  signal: AbortSignal,
): Promise<void> {
  const { events, isHarmless } = readKeyPress(key);
  const find = isHarmless ? keyboardFrame : writableFrame;
  const { sessionId } = await find(link, reading, signal);
  await link.input("Input.dispatchKeyEvent", events, signal, sessionId);
}

/** The focused frame; throws when the agent may not type there. */
async function writableFrame(
  link: ProtocolLink,
  reading: TabReading,
  signal: AbortSignal,
): Promise<BrowserFrame> {
  const frame = await keyboardFrame(link, reading, signal);
  const { isFrame, type } = await link.run(frame, focusedField, [], signal);
  if (isFrame) throw new Error("Focused frame is unavailable; read the page again");
  if (type === "password") throw new Error("Password entry is not supported by browser_use");
  if (type === "file") throw new Error("File uploads are not supported by browser_use");
  return frame;
}

/**
 * The innermost frame that has the focus. Frames of other sites only report it through their own protocol session.
 */
async function keyboardFrame(
  link: ProtocolLink,
  reading: TabReading,
  signal: AbortSignal,
): Promise<BrowserFrame> {
  let frame = reading.root;
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
    const { isFrame } = await link.run(frame, focusedField, [], signal);
    const inner =
      isFrame &&
      (await findInner(
        frame,
        reading,
        async ({ owner }) => owner !== undefined && link.callOn(owner, hasFocus, [], signal),
      ));
    if (!inner) return frame;
    frame = inner;
  }
  return frame;
}
