const MAX_KEY = 64;
const MODIFIERS: Readonly<Record<string, number>> = {
  alt: 1,
  control: 2,
  ctrl: 2,
  meta: 4,
  cmd: 4,
  command: 4,
  shift: 8,
};
const CONTROL_OR_META = 6;
const SHIFT = 8;
const NAMED: Readonly<Record<string, readonly [key: string, code: number]>> = {
  Enter: ["Enter", 13],
  Tab: ["Tab", 9],
  Escape: ["Escape", 27],
  Backspace: ["Backspace", 8],
  Delete: ["Delete", 46],
  ArrowLeft: ["ArrowLeft", 37],
  ArrowUp: ["ArrowUp", 38],
  ArrowRight: ["ArrowRight", 39],
  ArrowDown: ["ArrowDown", 40],
  Home: ["Home", 36],
  End: ["End", 35],
  PageUp: ["PageUp", 33],
  PageDown: ["PageDown", 34],
  Space: [" ", 32],
};

interface AgentKeyPress {
  /** The protocol's events in their order. */
  events: object[];
  /** The key types nothing, so it is allowed wherever the focus is. */
  isHarmless: boolean;
}

/** Parses a key in the agent's notation, such as "Control+Enter". */
export function readKeyPress(text: string): AgentKeyPress {
  if (text.length > MAX_KEY) throw new Error("Invalid browser key");
  const names = text.split("+");
  const name = names.pop() ?? "";
  let modifiers = 0;
  for (const modifier of names) {
    const bit = MODIFIERS[modifier.toLowerCase()];
    if (!bit) throw new Error("Unsupported browser key modifier");
    modifiers |= bit;
  }
  const isClipboard =
    (modifiers & CONTROL_OR_META && /^[cvx]$/i.test(name)) || (modifiers & SHIFT && /^insert$/i.test(name));
  if (isClipboard) throw new Error("Clipboard shortcuts are not supported by browser_use");

  const code = Object.keys(NAMED).find((known) => known.toLowerCase() === name.toLowerCase());
  const named = code === undefined ? undefined : NAMED[code];
  if (!named && !/^[ -~]$/.test(name)) throw new Error("Unsupported browser key");
  const [key, windowsVirtualKeyCode] = named ?? [name, name.toUpperCase().charCodeAt(0)];
  const press = { key, code: code ?? codeOf(name), windowsVirtualKeyCode, modifiers };
  const character = key === "Enter" ? "\r" : key.length === 1 ? key : undefined;
  const isWritten = character !== undefined && !(modifiers & CONTROL_OR_META);
  return {
    events: [
      { type: "keyDown", ...press, ...(isWritten && { text: character, unmodifiedText: character }) },
      { type: "keyUp", ...press },
    ],
    isHarmless: key === "Tab" || key === "Escape",
  };
}

function codeOf(character: string): string {
  if (/[a-z]/i.test(character)) return `Key${character.toUpperCase()}`;
  return /\d/.test(character) ? `Digit${character}` : "";
}

const SELECT_ALL = { key: "a", code: "KeyA", windowsVirtualKeyCode: 65, modifiers: 2 };
export const selectAllEvents: readonly object[] = [
  { type: "keyDown", ...SELECT_ALL, commands: ["selectAll"] },
  { type: "keyUp", ...SELECT_ALL },
];
