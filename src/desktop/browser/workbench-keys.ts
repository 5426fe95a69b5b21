import type { KeyPress } from "../../shell/contract.ts";

/**
 * Whether a key press inside a tab is meant for the workbench: its key combinations, Escape alone, and F6, which
 * moves to the next part of the window. The text of this function runs in the tab, so it may only use its argument.
 */
export function belongsToWorkbench(press: KeyPress): boolean {
  const { key, code, ctrlKey, metaKey, shiftKey } = press;
  if (press.composing || press.altKey) return false;
  if (key === "F6") return !ctrlKey && !metaKey;
  if (ctrlKey === metaKey) return !ctrlKey && !shiftKey && key.toLowerCase() === "escape";
  // A key that types no Latin letter, as on a Greek keyboard, counts by its place.
  const name = /^[^!-~]$/.test(key) ? code.replace(/^(Key|Digit)/, "") : key;
  if (shiftKey) return /^[w[\]{}]$/i.test(name) || /^Bracket(Left|Right)$/.test(code);
  return /^[kn.`123]$/i.test(name) || code === "Backquote";
}
