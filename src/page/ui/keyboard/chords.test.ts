/*
 * Checks key combinations against made-up key presses from several keyboard layouts, then the
 * texts that show them. The platform is passed as an argument, so the results don't depend on the
 * machine that runs the tests.
 */
import { expect, test } from "vitest";
import { chordText, isChord } from "./chords.ts";

/**
 * Plain objects suffice, since the matching reads just these six properties; modifiers not listed
 * count as released.
 */
const press = (key: string, code: string, ...held: ("ctrlKey" | "metaKey" | "shiftKey" | "altKey")[]) => ({
  key,
  code,
  ctrlKey: held.includes("ctrlKey"),
  metaKey: held.includes("metaKey"),
  shiftKey: held.includes("shiftKey"),
  altKey: held.includes("altKey"),
});

// "/" matches by its sign despite Shift, while "&" matches "1" through the code Digit1.
test.each([
  ["CmdOrCtrl+K", press("k", "KeyK", "ctrlKey"), true],
  ["CmdOrCtrl+K", press("K", "KeyK", "ctrlKey", "shiftKey"), false],
  ["CmdOrCtrl+K", press("k", "KeyK"), false],
  // On the first keyboard the key labelled "K" here types "t"; the second has no Latin letters.
  ["CmdOrCtrl+K", press("t", "KeyK", "ctrlKey"), false],
  ["CmdOrCtrl+K", press("л", "KeyK", "ctrlKey"), true],
  ["CmdOrCtrl+]", press("}", "BracketRight", "ctrlKey", "shiftKey"), false],
  ["CmdOrCtrl+Shift+]", press("}", "BracketRight", "ctrlKey", "shiftKey"), true],
  // A Brazilian keyboard.
  ["CmdOrCtrl+`", press("'", "Backquote", "ctrlKey"), true],
  ["CmdOrCtrl+/", press("/", "Digit7", "ctrlKey", "shiftKey"), true],
  // A French keyboard.
  ["CmdOrCtrl+1", press("&", "Digit1", "ctrlKey"), true],
  ["Alt+Down", press("ArrowDown", "ArrowDown", "altKey"), true],
])("%s", (chord, pressed, expected) => {
  expect(isChord(pressed, chord, false)).toBe(expected);
});

test("the primary modifier is the Mac's own there", () => {
  expect(isChord(press("k", "KeyK", "metaKey"), "CmdOrCtrl+K", true)).toBe(true);
  expect(isChord(press("k", "KeyK", "ctrlKey"), "CmdOrCtrl+K", true)).toBe(false);
  // The order differs too: Shift comes before the primary modifier on a Mac and after it
  // elsewhere.
  expect([chordText("CmdOrCtrl+Shift+W", true), chordText("CmdOrCtrl+Shift+W", false)]).toEqual([
    "⇧⌘W",
    "Ctrl ⇧ W",
  ]);
});
