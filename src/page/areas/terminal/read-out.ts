import type { Terminal } from "@xterm/xterm";
import { announce } from "../../ui/announce.tsx";

/** Output is read out after a pause of this length; a program that prints without one is not read out. */
const PAUSE_MS = 300;
const MOST_LINES = 20;

/**
 * Makes the drawn terminal accessible to screen readers: `place` gets the visible lines, and new output is announced
 * after a pause while the terminal has the keyboard.
 */
export function readOut(terminal: Terminal, place: HTMLElement): () => void {
  let heard = terminal.registerMarker();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const linesBetween = (first: number, end: number) =>
    Array.from({ length: Math.max(0, end - first) }, (_, index) =>
      terminal.buffer.active.getLine(first + index)?.translateToString(true),
    )
      .filter(Boolean)
      .join("\n");

  const read = () => {
    const { baseY, cursorY, type } = terminal.buffer.active;
    place.textContent = linesBetween(baseY, baseY + terminal.rows);
    // A program that uses the whole screen has no new lines at the end.
    if (type === "alternate") return;
    const end = baseY + cursorY + 1;
    // Skip the line that the person typed in, which was already read out while typing.
    const first = Math.max(heard.line + 1, end - MOST_LINES);
    const isHere = document.activeElement === terminal.textarea;
    if (isHere && first < end) announce(linesBetween(first, end));
    heard.dispose();
    heard = terminal.registerMarker();
  };

  terminal.onWriteParsed(() => {
    clearTimeout(timer);
    timer = setTimeout(read, PAUSE_MS);
  });
  return () => clearTimeout(timer);
}
