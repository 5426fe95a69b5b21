/** Only the end of a long output is kept. */
export const MAX_PREVIEW_SNAPSHOT_CHARS = 65_536;

/** "command" is the only control string that a bell ends too; it contains links and window titles. */
type State = "ground" | "escape" | "sequence" | "string" | "command";

const BELL = 7;
const CANCEL = 24;
const SUBSTITUTE = 26;
const ESCAPE = 27;
const BACKSLASH = 92;
const STRING_END = 156;
/**
 * The state that each 8-bit control character begins. An escape followed by the letter 64 below it means the same.
 */
const OPENED = new Map<number, State>([
  [144, "string"],
  [152, "string"],
  [155, "sequence"],
  [157, "command"],
  [158, "string"],
  [159, "string"],
]);

/** The text that a terminal shows, without colours, links and titles. The chunks are one stream. */
export function plainTerminalText(chunks: Iterable<string>): string {
  let kept = "";
  let state: State = "ground";
  let previous = 0;
  for (const chunk of chunks) {
    let plainFrom = 0;
    for (let index = 0; index < chunk.length; index++) {
      const code = chunk.charCodeAt(index);
      if (state === "ground" && isPlain(code)) continue;
      const next = nextState(state, code, previous);
      if (state === "ground") kept += chunk.slice(plainFrom, index) + (next === "ground" ? " " : "");
      plainFrom = index + 1;
      previous = code;
      state = next;
    }
    if (state === "ground") kept += chunk.slice(plainFrom);
    if (kept.length > 2 * MAX_PREVIEW_SNAPSHOT_CHARS) kept = kept.slice(-MAX_PREVIEW_SNAPSHOT_CHARS);
  }
  return kept.slice(-MAX_PREVIEW_SNAPSHOT_CHARS);
}

/**
 * The same for finished output: of a line that was overwritten, as progress is, only the last state. Programs write no
 * 8-bit controls: these come from texts in a wrong encoding, and must not hide what follows.
 */
export function settledTerminalText(output: string): string {
  const lines = plainTerminalText([output.replace(/[\x80-\x9f]/g, " ")]).split("\n");
  return lines.map((line) => line.slice(line.lastIndexOf("\r", line.length - 2) + 1)).join("\n");
}

const isPlain = (code: number) =>
  (code >= 32 && code < 127) || code > 159 || code === 9 || code === 10 || code === 13;

function nextState(state: State, code: number, previous: number): State {
  const cancelled = code === CANCEL || code === SUBSTITUTE;
  if (state === "string" || state === "command") {
    const ended = code === STRING_END || (previous === ESCAPE && code === BACKSLASH);
    return cancelled || ended || (state === "command" && code === BELL) ? "ground" : state;
  }
  const opened = OPENED.get(code);
  if (opened) return opened;
  if (code === ESCAPE) return "escape";
  if (state === "ground" || cancelled) return "ground";
  if (state === "sequence") return code >= 64 && code <= 126 ? "ground" : "sequence";
  const ends = (code >= 48 && code <= 126) || code > 159;
  return OPENED.get(code + 64) ?? (ends ? "ground" : "escape");
}
