/*
 * Tests how key presses are matched, written and cancelled, above all where a layout's character
 * and the key's position disagree. `press` builds the events for both tables, so each row states
 * only what differs.
 */
import { expect, it, vi } from "vitest";
import { guardKeys, matchesKeys, shownKeys } from "./keys.ts";

/**
 * Each letter in `modifiers` holds one key down: "cs" is Ctrl with Shift, "" is none.
 */
const press = (key: string, modifiers: string, code = "") => ({
  key,
  code,
  ctrlKey: modifiers.includes("c"),
  metaKey: modifiers.includes("m"),
  shiftKey: modifiers.includes("s"),
  altKey: modifiers.includes("a"),
  repeat: false,
  composing: false,
});

it.each([
  ["CmdOrCtrl+O", press("o", "c"), false, true],
  ["CmdOrCtrl+O", press("O", "cs"), false, false],
  ["CmdOrCtrl+O", press("o", "m"), false, false],
  ["CmdOrCtrl+O", press("o", "m"), true, true],
  ["CmdOrCtrl+O", press("o", "ca"), false, false],
  // With another alphabet the position of the key counts.
  ["CmdOrCtrl+O", press("щ", "c", "KeyO"), false, true],
  ["CmdOrCtrl+0", press("à", "c", "Digit0"), false, true],
  ["CmdOrCtrl+Q", press("'", "c", "KeyQ"), false, false],
  ["CmdOrCtrl+Shift+W", press("W", "cs"), false, true],
  ["CmdOrCtrl+Plus", press("=", "c"), false, true],
  ["CmdOrCtrl++", press("+", "cs"), false, true],
  ["CmdOrCtrl+-", press("-", "c"), false, true],
  ["F11", press("F11", ""), false, true],
])("%s", (keys, pressed, mac, expected) => {
  expect(matchesKeys(pressed, keys, mac)).toBe(expected);
});

it("writes combinations as the system does", () => {
  expect(shownKeys("CmdOrCtrl+Shift+K", false)).toBe("Ctrl+Shift+K");
  expect(shownKeys("CmdOrCtrl+Shift+K", true)).toBe("⌘⇧K");
});

// "ψ" isn't ASCII, so "KeyC" gives "C", an editing key that stays with the page. "к" on "KeyR"
// gives "R", which would reload, so it is cancelled.
it.each([
  ["c", "KeyC", false],
  ["r", "KeyR", true],
  // The same keys of a Russian and of a Greek keyboard.
  ["с", "KeyC", false],
  ["ψ", "KeyC", false],
  ["к", "KeyR", true],
])("Ctrl+%s on %s is kept from the page's browser: %s", (key, code, isKept) => {
  // The stubbed window hands over the listener that `guardKeys` registers, so the test can call it
  // directly.
  let look = (_: object): void => undefined;
  vi.stubGlobal("window", { addEventListener: (_: string, listener: typeof look) => (look = listener) });
  try {
    guardKeys("toHost", true);
    const preventDefault = vi.fn();
    // `isTrusted` must be true, or the listener returns before it cancels anything.
    look({ ...press(key, "c", code), isTrusted: true, getModifierState: () => false, preventDefault });
    expect(preventDefault).toHaveBeenCalledTimes(isKept ? 1 : 0);
  } finally {
    vi.unstubAllGlobals();
  }
});
