import type { DesktopPreferences } from "../../../shared/settings/settings.ts";

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "shiftKey" | "ctrlKey" | "metaKey" | "altKey" | "isComposing" | "keyCode"
>;

/** The key code of an Enter that accepts a suggestion of an input method. */
const COMPOSING = 229;

/** Whether this key press sends the message; the other combination inserts a new line. */
export function sendsWith(press: KeyPress, shortcut: DesktopPreferences["sendShortcut"]): boolean {
  if (press.key !== "Enter" || press.isComposing || press.keyCode === COMPOSING) return false;
  if (press.shiftKey || press.altKey) return false;
  return (press.ctrlKey || press.metaKey) === (shortcut === "mod-enter");
}
