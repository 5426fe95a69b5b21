import type { Terminal } from "@xterm/xterm";
import { announce } from "../../ui/announce.tsx";

/** A program that prints without a pause is not read out. */
const PAUSE_MS = 300;
const MOST_LINES = 20;

/**
 * What is drawn can't be heard: for a screen reader the lines in sight stand in `place`, and what has come since the last
 * pause is read out to whoever has the keyboard there.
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
    // A program that draws on the whole screen has no last lines.
    if (type === "alternate") return;
    const end = baseY + cursorY + 1;
    // The line where one types was heard while typing.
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
