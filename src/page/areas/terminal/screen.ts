import { Unicode11Addon } from "@xterm/addon-unicode11";
import { type ITheme, type IUnicodeVersionProvider, Terminal } from "@xterm/xterm";
import { withoutUnsafe } from "../../../shared/text/unsafe-text.ts";
import { copyText } from "../../ui/copy.ts";
import { isMac } from "../../ui/keyboard/chords.ts";
import { linkAddresses } from "./addresses.ts";
import { readOut } from "./read-out.ts";
import { texts } from "./texts.ts";

const SCROLLBACK = 5000;
const SCROLLBAR = 12;
/** The number of bytes that may wait to be drawn before the program has to pause. */
const BACKLOG = 1_000_000;
/** Limits the output speed of hidden terminals, so that the visible one stays quick. */
const UNSEEN_PER_MS = 1000;

/** So many accents share a letter's place. */
const MOST_ACCENTS = 10;
/** What the terminal library does as often as a program says, such as inserting lines: it may say two billion. */
const REPEATED = ["I", "L", "M", "S", "T", "Z", "b"];
/** The terminal library moves each link with every line that scrolls. */
const MOST_LINKS = 2000;
/** The number with which a program begins and ends a link. */
const LINK = 8;

export interface Size {
  cols: number;
  rows: number;
}

interface ScreenUser {
  typed(text: string): void;
  resized(size: Size): void;
}

/** Draws a program's output. It continues while hidden. */
export interface Screen {
  /** Shows the screen in this element and fills it. */
  showIn(place: HTMLElement): void;
  size(): Size;
  /** Prints bytes, one for each letter. Calls `taken` with their number once the program may send more. */
  print(bytes: string, taken: (length: number) => void): void;
  focus(): void;
  /** Enters a text as if it came from the keyboard. */
  type(text: string): void;
  dispose(): void;
}

export function createScreen({ typed, resized }: ScreenUser): Screen {
  const element = document.createElement("div");
  element.className = "screen";
  const style = getComputedStyle(document.documentElement);
  Terminal.strings.promptLabel = texts.input();
  const terminal = new Terminal({
    fontFamily: style.getPropertyValue("--font-mono"),
    fontSize: 12,
    lineHeight: 1.2,
    scrollback: SCROLLBACK,
    // The addon for character widths needs this.
    allowProposedApi: true,
    // Programs choose their colours for a dark background.
    minimumContrastRatio: 4.5,
    theme: colours(style),
    linkHandler: {
      activate: (_, address) => openAddress(address),
      // Shows where a link really leads, since its text may say something else.
      hover: (_, address) => {
        element.title = address;
      },
      leave: () => {
        element.title = "";
      },
    },
  });
  for (const final of REPEATED) {
    const isHandled = ([count]: unknown[]) => Number(count) > Math.max(terminal.rows, terminal.cols);
    terminal.parser.registerCsiHandler({ final }, isHandled);
  }
  terminal.parser.registerOscHandler(LINK, () => {
    // The oldest link becomes plain text.
    if (terminal.markers.length > MOST_LINKS) terminal.markers[0]?.dispose();
    return false;
  });
  linkAddresses(terminal, openAddress);
  // Programs count two columns for an emoji; with one column the rest of their line would be misplaced.
  new Unicode11Addon().activate({
    unicode: { register: (widths) => terminal.unicode.register(withFewAccents(widths)) },
  } as Terminal);
  terminal.unicode.activeVersion = "11";
  terminal.onData(typed);
  terminal.onBinary(typed);
  sendComposed(element, terminal);
  terminal.onResize(resized);
  const heard = document.createElement("pre");
  heard.className = "hidden-text";
  element.append(heard);
  const stopReading = readOut(terminal, heard);
  terminal.attachCustomKeyEventHandler(
    // After AltGr the terminal treats the next key as part of a composed character, even an arrow key.
    (press) =>
      press.key !== "AltGraph" && !typeControlSign(press, terminal) && !isForWorkbench(press, terminal),
  );
  const recolour = new MutationObserver(() => {
    terminal.options.theme = colours(style);
  });
  recolour.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  element.addEventListener("mousedown", (press) => press.button === 2 && offerMenu(press, terminal), true);
  element.addEventListener("paste", (event) => paste(event, terminal), true);

  let undrawn = 0;
  const fill = () => {
    const cell = element.querySelector(".xterm-screen")?.getBoundingClientRect();
    if (!cell?.width || !element.clientWidth) return;
    const fitting = (room: number, used: number, count: number) =>
      Math.max(1, Math.floor((room * count) / used));
    const cols = fitting(element.clientWidth - SCROLLBAR, cell.width, terminal.cols);
    const rows = fitting(element.clientHeight, cell.height, terminal.rows);
    terminal.resize(cols, rows);
  };
  const sizes = new ResizeObserver(fill);
  sizes.observe(element);

  return {
    showIn(place) {
      place.append(element);
      // A click on the margin around the terminal also focuses it.
      place.onmousedown = (press) => {
        if (press.target !== place) return;
        press.preventDefault();
        terminal.focus();
      };
      // The terminal measures its font here, so it must be visible.
      if (!terminal.element) terminal.open(element);
      fill();
    },
    size: () => ({ cols: terminal.cols, rows: terminal.rows }),
    print(bytes, taken) {
      const isSeen = element.isConnected;
      // Ask for more output before this piece is drawn, so that there is no pause between two pieces.
      const hasRoom = isSeen && undrawn < BACKLOG;
      const { length } = bytes;
      undrawn += length;
      if (hasRoom) taken(length);
      const output = new Uint8Array(length);
      for (let place = 0; place < length; place++) output[place] = bytes.charCodeAt(place);
      terminal.write(output, () => {
        undrawn -= length;
        if (!hasRoom) setTimeout(() => taken(length), isSeen ? 0 : length / UNSEEN_PER_MS);
      });
    },
    focus: () => terminal.focus(),
    type: (text) => terminal.input(text),
    dispose() {
      recolour.disconnect();
      sizes.disconnect();
      stopReading();
      terminal.dispose();
      element.remove();
    },
  };
}

/**
 * With thousands of accents on one letter, drawing it would take the browser quadratic time. So after some of them the
 * next one gets a place of its own. The lowest bit of a character's properties says whether it joins the letter before
 * it; from the fourth bit on there is room, here for the number of accents.
 */
const withFewAccents = (widths: IUnicodeVersionProvider): IUnicodeVersionProvider => ({
  version: widths.version,
  wcwidth: (character) => widths.wcwidth(character),
  charProperties(character, before) {
    const found = widths.charProperties(character, before);
    const accents = found & 1 ? (before >> 3) + 1 : 0;
    return accents > MOST_ACCENTS ? found - 1 : found + (accents << 3);
  },
});

/** The person's settings decide which browser opens it. */
const openAddress = (address: string) => void window.open(address, "_blank", "noreferrer");

/** The keys that give a control character with Ctrl but without Shift, such as "6" instead of "^". */
const CONTROL_SIGNS: Readonly<Record<string, string>> = {
  "[": "\x1b",
  "\\": "\x1c",
  "]": "\x1d",
  "6": "\x1e",
};

/**
 * Sends a control character by the key's label. The terminal uses the key's position, which differs between
 * keyboards.
 */
function typeControlSign(press: KeyboardEvent, terminal: Terminal): boolean {
  const character = CONTROL_SIGNS[press.key];
  if (!character || !press.ctrlKey || press.shiftKey || press.altKey || press.metaKey) return false;
  if (press.type === "keydown") terminal.input(character);
  press.preventDefault();
  press.stopPropagation();
  return true;
}

/**
 * Sends a composed letter, such as "ã", as soon as it is complete. The terminal library does so a moment later: while
 * the window was busy, letters typed after it came first, and some got lost or came twice.
 */
function sendComposed(element: HTMLElement, terminal: Terminal): void {
  let before = "";
  element.addEventListener("compositionstart", () => {
    before = terminal.textarea?.value ?? "";
  });
  element.addEventListener("compositionend", () => {
    if (!terminal.textarea) return;
    const composed = terminal.textarea.value.slice(before.length);
    // The library would send what it still finds in its field.
    terminal.textarea.value = before;
    if (composed !== "") terminal.input(composed);
  });
  // For the same reason, letters that the library has sent already must not get into the field.
  element.addEventListener("keypress", (press) => press.preventDefault());
}

/**
 * Whether the workbench handles a key press instead of the terminal. It gets the shortcuts that no program could read
 * as a character, and those that lead out of the terminal.
 */
function isForWorkbench(press: KeyboardEvent, terminal: Terminal): boolean {
  if (press.key === "F6") return true;
  if (isMac()) return press.metaKey;
  if (!press.ctrlKey || press.altKey) return false;
  if (press.shiftKey && press.code === "KeyC") {
    if (press.type === "keydown" && terminal.hasSelection()) void copyText(terminal.getSelection());
    press.preventDefault();
    return true;
  }
  return press.shiftKey || press.key === "/" || /^(Digit\d|Backquote|Slash|Period|Comma)$/.test(press.code);
}

/**
 * Removes unsafe characters from a pasted text: one that marks the end of the paste would make the shell run the rest
 * as if it had been typed.
 */
function paste(event: ClipboardEvent, terminal: Terminal): void {
  event.preventDefault();
  event.stopPropagation();
  terminal.paste(withoutUnsafe(event.clipboardData?.getData("text/plain") ?? ""));
}

/**
 * The engine shows its menu for editing only over text fields, so this moves the terminal's hidden field under the
 * pointer.
 */
function offerMenu({ clientX, clientY }: MouseEvent, { element, textarea }: Terminal): void {
  if (!element || !textarea) return;
  const { left, top } = element.getBoundingClientRect();
  Object.assign(textarea.style, {
    left: `${clientX - left - 10}px`,
    top: `${clientY - top - 10}px`,
    width: "20px",
    height: "20px",
    zIndex: "1000",
  });
}

/** The page's colours under the names of the terminal library. */
function colours(style: CSSStyleDeclaration): ITheme {
  const of = (name: string) => style.getPropertyValue(`--${name}`).trim();
  const named = {
    red: of("bad"),
    green: of("good"),
    yellow: of("warn"),
    blue: of("who-blue"),
    magenta: of("who-pink"),
    cyan: of("who-teal"),
  };
  const bright = Object.entries(named).map(([name, colour]) => [
    `bright${name.charAt(0).toUpperCase()}${name.slice(1)}`,
    colour,
  ]);
  return {
    ...named,
    ...Object.fromEntries(bright),
    ...{ background: of("sunken"), foreground: of("text"), cursor: of("text"), cursorAccent: of("sunken") },
    ...{ black: of("text"), brightBlack: of("text-3"), white: of("text-2"), brightWhite: of("text") },
    selectionBackground: `${of("accent")}55`,
    scrollbarSliderBackground: `${of("line-strong")}66`,
    scrollbarSliderHoverBackground: `${of("line-strong")}aa`,
    scrollbarSliderActiveBackground: of("line-strong"),
  };
}
