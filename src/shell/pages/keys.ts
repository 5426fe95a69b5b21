import type { KeyPress } from "../contract.ts";
import type { PageEvent, PageWindow } from "../frame/surrounding.ts";

declare const window: PageWindow;

/**
 * Runs in every page before the page's own scripts. Keys that a page doesn't cancel would act as in any browser:
 * reload or close the window with all its views, or open others. So all except those for editing are cancelled; the
 * page's own handlers still run. Cancelled presses are reported, since the application menu may use them. Without
 * `topReports` the main frame reports them itself, if it has no use for them.
 */
export function guardKeys(reporter: string, topReports: boolean): void {
  const report = (globalThis as unknown as Record<string, (message: string) => void>)[reporter];
  const editing = /^([abcivxyz]|Arrow.*|Home|End|Backspace|Delete|Enter|Insert|Control|Meta|Shift|Alt)$/i;
  const editingWithShift = /^([vz]|Arrow.*|Home|End|Backspace|Enter|Insert|Control|Meta|Shift|Alt)$/i;
  window.addEventListener(
    "keydown",
    (event: PageEvent) => {
      if (!event.isTrusted || event.isComposing) return;
      // AltGr, which types characters, arrives as Ctrl and Alt on some systems.
      const modified = (event.ctrlKey || event.metaKey) && !event.getModifierState("AltGraph");
      // Shift+F10 opens the context menu, for which many keyboards have no other key.
      const asksForMenu = event.key === "F10" && event.shiftKey;
      const functionKey = /^F\d+$/.test(event.key) && !event.altKey && !asksForMenu;
      if (!modified && !functionKey) return;
      // A key that types no Latin letter, as on a Greek keyboard, edits by its place.
      const name = /^[^!-~]$/.test(event.key) ? event.code.replace(/^Key/, "") : event.key;
      if (modified && (event.shiftKey ? editingWithShift : editing).test(name)) return;
      event.preventDefault();
      if (!topReports && window === window.top) return;
      // Presses by an agent must only affect the page, not the application: see `timeAhead`.
      if (Math.round((event.timeStamp - performance.now()) / 3_600_000) === 1) return;
      const { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat } = event;
      const press = { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat, composing: false };
      report?.(JSON.stringify([["key", press]]));
    },
    true,
  );
}

/**
 * Cancels zooming with Ctrl and the wheel, since the browser would store that zoom. A listener that can cancel slows
 * down all scrolling, so it exists only while the key is held.
 */
export function stopWheelZoom(): void {
  // Of an agent's Ctrl+A no event tells that Ctrl was released, and it has to be able to scroll afterwards.
  const cancel = (event: PageEvent) => {
    if (event.ctrlKey) event.preventDefault();
  };
  let held = false;
  const look = ({ ctrlKey }: PageEvent) => {
    if (ctrlKey === held) return;
    held = ctrlKey;
    if (held) window.addEventListener("wheel", cancel, { capture: true, passive: false });
    else window.removeEventListener("wheel", cancel, true);
  };
  for (const event of ["keydown", "keyup", "pointermove"]) window.addEventListener(event, look, true);
}

/**
 * Runs in a tab: withholds the person's key presses that the rule selects, and reports them to the host. The host
 * could not answer in time, so the rule itself runs here, with only its argument.
 */
export function withholdKeys(reporter: string, rule: (press: KeyPress) => boolean): void {
  const report = (globalThis as unknown as Record<string, (message: string) => void>)[reporter];
  window.addEventListener(
    "keydown",
    (event: PageEvent) => {
      const isAgents = Math.round((event.timeStamp - performance.now()) / 3_600_000) === 1;
      if (!event.isTrusted || isAgents) return;
      const { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat, isComposing: composing } = event;
      const press = { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat, composing };
      if (!rule(press)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      report?.(JSON.stringify([["withheld", press]]));
    },
    true,
  );
}

/**
 * A time in seconds that marks key presses. An agent's presses are one hour ahead. A press that the host returns to
 * the person's page is two hours ahead, and one more for each time that it misses that page again.
 */
export const timeAhead = (hours: number) => Date.now() / 1000 + hours * 3600;

/**
 * Runs in a tab. While an agent controls the tab, it borrows the keyboard from the page that the person types in. The
 * agent's own presses have a time one hour ahead; all others belong to the person's page, so the host gets them back.
 */
export function returnKeys(reporter: string): void {
  const surrounding = globalThis as unknown as { driven?: boolean } & Record<
    string,
    (message: string) => void
  >;
  const hoursAhead = ({ timeStamp }: PageEvent) => Math.round((timeStamp - performance.now()) / 3_600_000);
  const isPerson = (event: PageEvent) => event.isTrusted && hoursAhead(event) !== 1;
  const look = (event: PageEvent) => {
    if (!surrounding.driven || !isPerson(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { type, key, code, keyCode, ctrlKey, metaKey, shiftKey, altKey } = event;
    const modifiers = Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
    const misses = Math.max(1, hoursAhead(event));
    const press = { key, code, windowsVirtualKeyCode: keyCode, modifiers, misses };
    // Only the character of this press arrived here: its "keydown" came before the keyboard was borrowed.
    const stray = type === "keypress" ? { type: "char", text: key, misses } : press;
    if (type !== "keyup") surrounding[reporter]?.(JSON.stringify([["stray", stray]]));
  };
  for (const name of ["keydown", "keypress", "keyup"]) window.addEventListener(name, look, true);
  // With a click, the person takes the keyboard to this page.
  const taken = (event: PageEvent) => isPerson(event) && surrounding[reporter]?.('[["taken"]]');
  window.addEventListener("pointerdown", taken, true);
}

/** Formats "CmdOrCtrl+Shift+K" in the way of the system. */
export function shownKeys(keys: string, mac = process.platform === "darwin"): string {
  if (!mac) return keys.replace(/CmdOrCtrl|CommandOrControl|Control/i, "Ctrl");
  const signs: Record<string, string> = {
    cmdorctrl: "⌘",
    cmd: "⌘",
    command: "⌘",
    ctrl: "⌃",
    alt: "⌥",
    shift: "⇧",
  };
  return keys.replace(/(\w+)\+/g, (whole, name: string) => signs[name.toLowerCase()] ?? whole);
}

/** Whether a press matches a combination such as "CmdOrCtrl+Shift+K". */
export function matchesKeys(press: KeyPress, keys: string, mac = process.platform === "darwin"): boolean {
  const parts = keys.toLowerCase().split("+");
  // Splitting "CmdOrCtrl++" gives two empty parts at the end. "+" and "=" share a key, and both zoom in, with or
  // without Shift.
  const named = parts.pop() || "plus";
  const key = named === "plus" ? "=" : named;
  const pressed = press.key === "+" ? "=" : press.key.toLowerCase();
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const main = has("cmdorctrl", "commandorcontrol");
  // The key's position counts only if the key gives no ASCII character. Otherwise its character does, since layouts
  // differ.
  const place = /^[!-~]$/.test(press.key) ? undefined : press.code.replace(/^(Key|Digit)/, "").toLowerCase();
  return (
    press.ctrlKey === (has("ctrl", "control") || (main && !mac)) &&
    press.metaKey === (has("cmd", "command", "meta", "super") || (main && mac)) &&
    press.altKey === has("alt", "option") &&
    // For signs, Shift is ignored: on many keyboards "+" is Shift and "=".
    (press.shiftKey === has("shift") || !/[a-z0-9]/i.test(key)) &&
    (pressed === key || place === key)
  );
}
