import type { KeyPress } from "../../shell/contract.ts";

/**
 * Whether a key press inside a tab belongs to the workbench: its chords, a plain Escape, and F6, which goes on to the
 * next part of the window. The text of this function runs in the tab, so it uses its argument alone.
 */
export function belongsToWorkbench(press: KeyPress): boolean {
  const { key, code, ctrlKey, metaKey, shiftKey } = press;
  if (press.composing || press.altKey) return false;
  if (key === "F6") return !ctrlKey && !metaKey;
  if (ctrlKey === metaKey) return !ctrlKey && !shiftKey && key.toLowerCase() === "escape";
  if (shiftKey) return /^[w[\]{}]$/i.test(key) || /^Bracket(Left|Right)$/.test(code);
  return /^[kn.`123]$/i.test(key) || code === "Backquote";
}
