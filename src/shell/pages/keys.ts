import type { KeyPress } from "../contract.ts";
import type { PageEvent, PageWindow } from "../frame/surrounding.ts";

declare const window: PageWindow;

/**
 * Runs in every page of the layer, before the page's own scripts. Keys that no page cancels do what they do in
 * any browser: reload the window with all its views, close it, open others. So all of them are cancelled but
 * those for editing; the page's own handlers still run. The cancelled ones are reported, since the application
 * menu may claim them; without `topReports` the main frame does that itself, for the presses it has no use for.
 */
export function guardKeys(reporter: string, topReports: boolean): void {
  const report = (globalThis as unknown as Record<string, (message: string) => void>)[reporter];
  const editing = /^([abcivxyz]|Arrow.*|Home|End|Backspace|Delete|Enter|Insert|Control|Meta|Shift|Alt)$/i;
  const editingWithShift = /^([vz]|Arrow.*|Home|End|Backspace|Delete|Enter|Insert|Control|Meta|Shift|Alt)$/i;
  window.addEventListener(
    "keydown",
    (event: PageEvent) => {
      if (!event.isTrusted || event.isComposing) return;
      // AltGr, which types characters, arrives as Ctrl and Alt on some systems.
      const modified = (event.ctrlKey || event.metaKey) && !event.getModifierState("AltGraph");
      // Many keyboards have no key for the context menu but this one.
      const asksForMenu = event.key === "F10" && event.shiftKey;
      const functionKey = /^F\d+$/.test(event.key) && !event.altKey && !asksForMenu;
      if (!modified && !functionKey) return;
      if (modified && (event.shiftKey ? editingWithShift : editing).test(event.key)) return;
      event.preventDefault();
      if (!topReports && window === window.top) return;
      // An agent uses the page, not the application around it: see `timeAhead`.
      if (Math.round((event.timeStamp - performance.now()) / 3_600_000) === 1) return;
      const { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat } = event;
      const press = { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat, composing: false };
      report?.(JSON.stringify([["key", press]]));
    },
    true,
  );
}

/**
 * Ctrl and the wheel would change a zoom that outlives the run. A listener that may cancel slows all scrolling down,
 * so it is there only while the key is held.
 */
export function stopWheelZoom(): void {
  const cancel = (event: PageEvent) => event.preventDefault();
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
 * Runs in a tab: presses that the rule picks belong to the host, if they are the person's. It cannot be asked in time,
 * so the rule itself runs here, on its argument alone.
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
 * In seconds. The agent's input bears a time one hour ahead. A press that the host returns to its owner bears two, and
 * one more each time that it misses its owner again.
 */
export const timeAhead = (hours: number) => Date.now() / 1000 + hours * 3600;

/**
 * Runs in a tab. While an agent drives it, the tab borrows the keyboard of the page that the person types into. The
 * agent's own presses bear a time to come; any other was meant for that page, which gets it from the host.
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
    // A character on its own: the first half of its press came before the loan.
    const stray = type === "keypress" ? { type: "char", text: key, misses } : press;
    if (type !== "keyup") surrounding[reporter]?.(JSON.stringify([["stray", stray]]));
  };
  for (const name of ["keydown", "keypress", "keyup"]) window.addEventListener(name, look, true);
  // By a click the person takes the keyboard into this page.
  const taken = (event: PageEvent) => isPerson(event) && surrounding[reporter]?.('[["taken"]]');
  window.addEventListener("pointerdown", taken, true);
}

/** "CmdOrCtrl+Shift+K" as the system writes it. */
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

/** Whether a press is the combination written as in "CmdOrCtrl+Shift+K". */
export function matchesKeys(press: KeyPress, keys: string, mac = process.platform === "darwin"): boolean {
  const parts = keys.toLowerCase().split("+");
  // "CmdOrCtrl++" ends with two empty parts. Both signs of one key zoom in, with Shift or without.
  const named = parts.pop() || "plus";
  const key = named === "plus" ? "=" : named;
  const pressed = press.key === "+" ? "=" : press.key.toLowerCase();
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const main = has("cmdorctrl", "commandorcontrol");
  // The place of the key counts only where it gives no sign of ours: elsewhere "W" may stand where "Z" is here.
  const place = /^[!-~]$/.test(press.key) ? undefined : press.code.replace(/^(Key|Digit)/, "").toLowerCase();
  return (
    press.ctrlKey === (has("ctrl", "control") || (main && !mac)) &&
    press.metaKey === (has("cmd", "command", "meta", "super") || (main && mac)) &&
    press.altKey === has("alt", "option") &&
    // The sign itself tells whether Shift is needed: "+" is Shift and "=" on many keyboards.
    (press.shiftKey === has("shift") || !/[a-z0-9]/i.test(key)) &&
    (pressed === key || place === key)
  );
}
