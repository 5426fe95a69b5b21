import { NAMED_KEYS, PRINTED, parseChord, UNSHIFTED } from "../../../shared/shortcuts/shortcuts.ts";

type KeyPress = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

export const isMac = () => /Mac/.test(navigator.platform);

/** Whether a press of keys is this chord: by the character, or by what is printed on the key in the usual layout. */
export function isChord(press: KeyPress, chord: string, onMac: boolean): boolean {
  const wanted = parseChord(chord);
  if (!wanted) return false;
  const mod = onMac ? press.metaKey : press.ctrlKey;
  const other = onMac ? press.ctrlKey : press.metaKey;
  if (other || mod !== wanted.mod || press.altKey !== wanted.alt) return false;
  // A sign says by itself whether it needs Shift, and that differs between keyboards.
  const isTheSign = press.key === wanted.key && !/^[a-z0-9]$/.test(wanted.key) && wanted.key.length === 1;
  return isTheSign || (press.shiftKey === wanted.shift && keyNames(press).includes(wanted.key));
}

/** A press of keys as the text of a chord. */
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
  // Where the key gives no letter of ours, what is printed on it counts.
  return [
    NAMED_KEYS[key]?.toLowerCase(),
    key.toLowerCase(),
    UNSHIFTED[key],
    // Elsewhere "`" is no key of its own, or only waits for a letter: the key left of "1" stands for it. And on
    // French keyboards digits want Shift.
    isPrintable && !/^(Backquote|Digit\d)$/.test(code) ? undefined : PRINTED[code],
  ];
}

/** A chord as it stands on a button: "Ctrl ⇧ W", on a Mac "⇧⌘W". */
export function chordText(chord: string, onMac = isMac()): string {
  const parsed = parseChord(chord);
  if (!parsed) return "";
  const key =
    KEY_SIGNS[parsed.key] ?? (parsed.key.length === 1 ? parsed.key.toUpperCase() : capitalised(parsed.key));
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
