/*
 * Checks the table of default shortcuts, the parsing of key combinations, the rules for binding
 * them, and how a person's overrides are filtered and applied.
 */
import { afterEach, expect, test } from "vitest";
import { setLanguage } from "../language/ui-language.ts";
import {
  isBindableChord,
  PUNCTUATION,
  parseChord,
  readShortcutOverrides,
  SHELL_BINDINGS,
  shellChord,
} from "./shortcuts.ts";

// The language is shared by the whole module, so a test that changes it must not affect the next
// one.
afterEach(() => setLanguage("pt-BR"));

test("every default chord is bindable and unique, and labels follow the language", () => {
  const chords = SHELL_BINDINGS.map(({ chord }) => chord);
  expect(chords.filter((chord) => !isBindableChord(chord))).toEqual([]);
  expect(new Set(chords).size).toBe(chords.length);
  expect(SHELL_BINDINGS[3]).toMatchObject({ id: "tab.schedules", chord: "CmdOrCtrl+4" });
  expect(SHELL_BINDINGS[1]?.label).toBe("Ir para Código");
  setLanguage("en");
  expect(SHELL_BINDINGS[1]?.label).toBe("Go to Code");
  expect(PUNCTUATION.join(" ")).toBe("` - = [ ] \\ ; ' , . / ~ ! @ # $ % ^ & * ( ) _ + { } | : \" < > ?");
});

// A final "+" is the key itself, not a separator. Modifier names are case-sensitive, and
// "constructor" must not be found as an inherited property.
test.each([
  ["CmdOrCtrl++", { mod: true, shift: false, alt: false, key: "+" }],
  ["+", { mod: false, shift: false, alt: false, key: "+" }],
  ["Option+Shift+F12", { mod: false, shift: true, alt: true, key: "f12" }],
  ["Meta+K", null],
  ["ctrl+K", null],
  ["constructor+K", null],
  ["", null],
])("chord %j", (chord, parsed) => expect(parseChord(chord)).toEqual(parsed));

// "Control+w" equals the reserved "CmdOrCtrl+W" once parsed; Shift alone is not enough of a
// modifier, while Alt is.
test.each([
  ["Control+w", false],
  ["Cmd+Shift+Z", false],
  ["Alt+W", true],
  ["Shift+K", false],
  ["K", false],
  ["Alt+F12", true],
  ["CmdOrCtrl+PageDown", true],
  ["CmdOrCtrl+Shift+?", true],
  ["CmdOrCtrl+Escape", false],
])("%s bindable: %s", (chord, bindable) => expect(isBindableChord(chord)).toBe(bindable));

test("overrides keep what can be bound and fall back otherwise", () => {
  // Dropped are the default of `palette`, the reserved combination of `terminal`, the unknown
  // action and the number. Two actions may share "Alt+P".
  const raw = {
    palette: "CmdOrCtrl+K",
    sidebar: "",
    terminal: "CmdOrCtrl+W",
    nextPane: "Alt+P",
    previousPane: "Alt+P",
    unknown: "Alt+P",
    shortcuts: 7,
  };
  expect(readShortcutOverrides(raw)).toEqual({ sidebar: "", nextPane: "Alt+P", previousPane: "Alt+P" });
  expect(readShortcutOverrides([])).toEqual({});
  // Even unfiltered overrides are harmless here: `terminal` falls back to its default, and the
  // empty text leaves `sidebar` without a combination.
  expect(
    ["palette", "terminal", "sidebar", "nextPane", "none"].map((id) => shellChord(id, raw as never)),
  ).toEqual(["CmdOrCtrl+K", "CmdOrCtrl+`", null, "Alt+P", null]);
});
