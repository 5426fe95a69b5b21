/*
 * Checks how key presses are matched to chord names, how a chord is printed, and how lengths of
 * time and past moments are worded. The presses are plain objects rather than browser events.
 * Whether the keyboard is a Mac's is an argument of the chord functions, so both kinds are tested
 * on one machine.
 */
import { expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { chordText, isChord } from "./chords.ts";
import { agoText, elapsedText, spanText } from "./times.ts";

/**
 * Modifiers that are not listed count as released. The key and the code are given apart, so that a
 * row can describe a layout on which they disagree.
 */
const press = (key: string, code: string, ...held: ("ctrlKey" | "metaKey" | "shiftKey" | "altKey")[]) => ({
  key,
  code,
  ctrlKey: held.includes("ctrlKey"),
  metaKey: held.includes("metaKey"),
  shiftKey: held.includes("shiftKey"),
  altKey: held.includes("altKey"),
});

// "}" still matches "]" by its code once the chord names Shift, while "/" typed as Shift+7 matches
// a chord without Shift.
test.each([
  ["CmdOrCtrl+K", press("k", "KeyK", "ctrlKey"), true],
  ["CmdOrCtrl+K", press("K", "KeyK", "ctrlKey", "shiftKey"), false],
  ["CmdOrCtrl+K", press("k", "KeyK"), false],
  // A keyboard whose key for "T" stands where "K" is printed here, and one without our letters.
  ["CmdOrCtrl+K", press("t", "KeyK", "ctrlKey"), false],
  ["CmdOrCtrl+K", press("л", "KeyK", "ctrlKey"), true],
  ["CmdOrCtrl+]", press("}", "BracketRight", "ctrlKey", "shiftKey"), false],
  ["CmdOrCtrl+Shift+]", press("}", "BracketRight", "ctrlKey", "shiftKey"), true],
  ["CmdOrCtrl+/", press("/", "Digit7", "ctrlKey", "shiftKey"), true],
  ["Alt+Down", press("ArrowDown", "ArrowDown", "altKey"), true],
])("%s", (chord, pressed, expected) => {
  expect(isChord(pressed, chord, false)).toBe(expected);
});

test("the primary modifier is the Mac's own there", () => {
  expect(isChord(press("k", "KeyK", "metaKey"), "CmdOrCtrl+K", true)).toBe(true);
  expect(isChord(press("k", "KeyK", "ctrlKey"), "CmdOrCtrl+K", true)).toBe(false);
  expect([chordText("CmdOrCtrl+Shift+W", true), chordText("CmdOrCtrl+Shift+W", false)]).toEqual([
    "⇧⌘W",
    "Ctrl ⇧ W",
  ]);
});

test("times are as short as their place allows", () => {
  // 3,727,000 ms are 3600 + 120 + 7 seconds, hence "1:02:07".
  expect([42_000, 250_000, 3_727_000].map(elapsedText)).toEqual(["0:42", "4:10", "1:02:07"]);
  // 200 ms is raised to a whole second rather than shown as zero.
  expect([200, 8_400, 72_000, 7_500_000].map(spanText)).toEqual(["1 s", "8 s", "1 min 12 s", "2 h 5 min"]);
  setLanguage("pt-BR");
  // Months count from zero, so this is 11 March. 23:00 on the 10th is only 16 hours earlier, but
  // the calendar day decides: "ontem".
  const now = new Date(2026, 2, 11, 15, 0).getTime();
  const at = (...when: [number, number, number, number]) => agoText(new Date(...when).getTime(), now);
  expect([at(2026, 2, 11, 13), at(2026, 2, 10, 23), at(2026, 2, 9, 8), at(2025, 11, 12, 8)]).toEqual([
    "2 h",
    "ontem",
    "seg.",
    "dez. 2025",
  ]);
});
