import { NAMED_KEYS, PRINTED, parseChord, UNSHIFTED } from "../../../shared/shortcuts/shortcuts.ts";

type KeyPress = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

export const isMac = () => /Mac/.test(navigator.platform);

/** Whether a key press is this combination: by the character, or by the key's label in the US layout. */
export function isChord(press: KeyPress, chord: string, onMac: boolean): boolean {
  const wanted = parseChord(chord);
  if (!wanted) return false;
  const mod = onMac ? press.metaKey : press.ctrlKey;
  const other = onMac ? press.ctrlKey : press.metaKey;
  if (other || mod !== wanted.mod || press.altKey !== wanted.alt) return false;
  // For other characters than letters and digits Shift is ignored, since keyboards differ in whether they need it.
  const isTheSign = press.key === wanted.key && !/^[a-z0-9]$/.test(wanted.key) && wanted.key.length === 1;
  return isTheSign || (press.shiftKey === wanted.shift && keyNames(press).includes(wanted.key));
}

/** The key combination of a key press as a text. */
export function chordOf(press: KeyPress, onMac: boolean): string {
  const { key, code, shiftKey, altKey } = press;
  const isPrintable = /^[\x21-\x7e]$/.test(key);
  const name = NAMED_KEYS[key] ?? (isPrintable || key.length > 1 ? (UNSHIFTED[key] ?? key) : PRINTED[code]);
  const parts = [
    (onMac ? press.metaKey : press.ctrlKey) && "CmdOrCtrl",
    shiftKey && "Shift",
    altKey && "Alt",
    name && (name.length === 1 ? name.toUpperCase() : name),
  ];
  return parts.filter(Boolean).join("+");
}

function keyNames({ key, code }: KeyPress): (string | undefined)[] {
  const isPrintable = /^[\x21-\x7e]$/.test(key);
  // If the key types no Latin letter, its label in the US layout counts.
  return [
    NAMED_KEYS[key]?.toLowerCase(),
    key.toLowerCase(),
    UNSHIFTED[key],
    // On many keyboards "`" has no key of its own or waits for a letter, so the key left of "1" stands for it. On
    // French keyboards digits need Shift.
    isPrintable && !/^(Backquote|Digit\d)$/.test(code) ? undefined : PRINTED[code],
  ];
}

/** The character on the key left of "1", which stands for "`": combinations are shown with this keyboard's label. */
let besideOne = "`";
export const showKeyBesideOne = (sign: string) => {
  besideOne = sign;
};

/** The text for a key combination: "Ctrl ⇧ W", on a Mac "⇧⌘W". */
export function chordText(chord: string, onMac = isMac()): string {
  const parsed = parseChord(chord);
  if (!parsed) return "";
  const sign = parsed.key === "`" ? besideOne : KEY_SIGNS[parsed.key];
  const key = sign ?? (parsed.key.length === 1 ? parsed.key.toUpperCase() : capitalised(parsed.key));
  if (onMac) return `${parsed.alt ? "⌥" : ""}${parsed.shift ? "⇧" : ""}${parsed.mod ? "⌘" : ""}${key}`;
  return [parsed.mod && "Ctrl", parsed.alt && "Alt", parsed.shift && "⇧", key].filter(Boolean).join(" ");
}

const KEY_SIGNS: Record<string, string> = {
  up: "↑",
  down: "↓",
  left: "←",
  right: "→",
  return: "⏎",
  tab: "⇥",
};

const capitalised = (name: string) => name.charAt(0).toUpperCase() + name.slice(1);
