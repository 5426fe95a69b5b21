import type { DesktopPreferences } from "../../../shared/settings/settings.ts";

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "shiftKey" | "ctrlKey" | "metaKey" | "altKey" | "isComposing" | "keyCode"
>;

/** An input method reports the Enter that accepts its suggestion with this code. */
const COMPOSING = 229;

/** Whether this press of Enter sends; the other combination writes a new line. */
export function sendsWith(press: KeyPress, shortcut: DesktopPreferences["sendShortcut"]): boolean {
  if (press.key !== "Enter" || press.isComposing || press.keyCode === COMPOSING) return false;
  if (press.shiftKey || press.altKey) return false;
  return (press.ctrlKey || press.metaKey) === (shortcut === "mod-enter");
}
