/*
 * Holds the table of the shell's actions with their default key combinations, and decides which
 * combination applies to each action. Combinations are compared in parsed form, so different
 * spellings of the same keys count as equal. A person's overrides pass the same bindability check
 * when they are read and again when an action is looked up; an unusable one gives way to the
 * default. Labels are computed on access, because the language can change after the table is
 * built.
 */
import { t } from "../language/ui-language.ts";
import { asRecord } from "../text/json-values.ts";
import { type ShellIntent, TABS, type Tab } from "./shell-intent.ts";

export interface ShellBinding {
  id: string;
  group: "navigate" | "panes";
  /** Evaluated at each access, in the present language. */
  readonly label: string;
  /** The default key combination. */
  chord: string;
  intent: ShellIntent;
}

/** The person's own key combinations by action; an empty text means none. */
export type ShortcutOverrides = Record<string, string>;

/**
 * `key` is in lower case, and every spelling of Cmd or Ctrl ends up in `mod`, which makes two
 * parsed combinations comparable field by field.
 */
interface ParsedChord {
  mod: boolean;
  shift: boolean;
  alt: boolean;
  key: string;
}

export function tabLabel(tab: Tab): string {
  // Built anew at each call so that the texts follow the present language; the `Record` type makes
  // a tab without a label a type error.
  const labels: Record<Tab, string> = {
    chat: t("Conversas", "Chats"),
    agent: t("Código", "Code"),
    settings: t("Ajustes", "Settings"),
    schedules: t("Tarefas agendadas", "Scheduled tasks"),
  };
  return labels[tab];
}

/**
 * Any count other than 1, 2 or 3 gets the text for four panes.
 */
export function paneLayoutLabel(count: number): string {
  if (count === 1) return t("Um painel", "One pane");
  if (count === 2) return t("Dois painéis lado a lado", "Two panes side by side");
  if (count === 3) return t("Três painéis lado a lado", "Three panes side by side");
  return t("Quatro painéis em grade 2×2", "Four panes in a 2×2 grid");
}

/**
 * Tabs get their digit from their position in `TABS`, so the first is "CmdOrCtrl+1" and reordering
 * them changes the defaults. Ids must stay unique, since lookups take the first match, and they
 * are also the keys of the person's overrides.
 */
export const SHELL_BINDINGS: readonly ShellBinding[] = [
  ...TABS.map((tab, index) =>
    binding(`tab.${tab}`, "navigate", () => t("Ir para ", "Go to ") + tabLabel(tab), `${index + 1}`, {
      kind: "tab",
      tab,
    }),
  ),
  binding("palette", "navigate", () => t("Buscar e agir", "Search and act"), "K", { kind: "palette" }),
  binding("historyBack", "navigate", () => t("Voltar", "Back"), "[", { kind: "historyBack" }),
  binding("historyForward", "navigate", () => t("Avançar", "Forward"), "]", { kind: "historyForward" }),
  binding(
    "sidebar",
    "navigate",
    () => t("Mostrar ou esconder a barra lateral", "Show or hide the sidebar"),
    "B",
    { kind: "toggleSidebar" },
  ),
  binding("terminal", "navigate", () => t("Mostrar o terminal", "Show the terminal"), "`", {
    kind: "terminal",
  }),
  binding("shortcuts", "navigate", () => t("Estes atalhos", "These shortcuts"), "/", { kind: "shortcuts" }),
  binding("nextPane", "panes", () => t("Próximo painel", "Next pane"), "Shift+]", {
    kind: "cyclePane",
    forward: true,
  }),
  binding("previousPane", "panes", () => t("Painel anterior", "Previous pane"), "Shift+[", {
    kind: "cyclePane",
    forward: false,
  }),
  // With Shift, since without it the combination closes the window.
  binding("closePane", "panes", () => t("Fechar o painel", "Close the pane"), "Shift+W", {
    kind: "closePane",
  }),
];

/** Key combinations of the system and the menus, which can't be chosen. */
const RESERVED: readonly string[] = [
  ..."OWQMNFG",
  "Shift+G",
  ".",
  "=",
  "+",
  "-",
  "0",
  ..."CVXAZ",
  "Shift+Z",
].map((keys) => `CmdOrCtrl+${keys}`);

/** The characters on keys in the US layout, by the key's physical code. */
export const PRINTED: Readonly<Record<string, string>> = {
  Backquote: "`",
  Minus: "-",
  Equal: "=",
  BracketLeft: "[",
  BracketRight: "]",
  Backslash: "\\",
  Semicolon: ";",
  Quote: "'",
  Comma: ",",
  Period: ".",
  Slash: "/",
  ...Object.fromEntries([..."0123456789"].map((digit) => [`Digit${digit}`, digit])),
  ...Object.fromEntries([..."ABCDEFGHIJKLMNOPQRSTUVWXYZ"].map((key) => [`Key${key}`, key.toLowerCase()])),
};

/**
 * Each character must stand at the same position as its unshifted partner in the text below: "{"
 * and "[" are both at index 13. Inserting a character in only one of them shifts all later pairs.
 */
const SHIFTED = '~!@#$%^&*()_+{}|:"<>?';
/** From a character typed with Shift to the one on the same key without it. */
export const UNSHIFTED: Readonly<Record<string, string>> = Object.fromEntries(
  [...SHIFTED].map((character, index) => [character, "`1234567890-=[]\\;',./".charAt(index)]),
);

/** Names of keys without a character: in the browser, and in a key combination. */
export const NAMED_KEYS: Readonly<Record<string, string>> = {
  ArrowUp: "Up",
  ArrowDown: "Down",
  ArrowLeft: "Left",
  ArrowRight: "Right",
  " ": "Space",
  Enter: "Return",
  Backspace: "Backspace",
  Delete: "Delete",
  Home: "Home",
  End: "End",
  PageUp: "PageUp",
  PageDown: "PageDown",
  Tab: "Tab",
};

/**
 * Letters and digits are filtered out of the printed characters, then those typed with Shift are
 * added. `isBindableChord` accepts these as keys.
 */
export const PUNCTUATION: readonly string[] = [
  ...Object.values(PRINTED).filter((character) => !/[a-z0-9]/.test(character)),
  ...SHIFTED,
];

/**
 * As a `Map`, it finds nothing for names such as "constructor", which a plain object would
 * inherit.
 */
const MODIFIERS = new Map<string, "mod" | "shift" | "alt">([
  ["CmdOrCtrl", "mod"],
  ["Cmd", "mod"],
  ["Command", "mod"],
  ["Ctrl", "mod"],
  ["Control", "mod"],
  ["Shift", "shift"],
  ["Alt", "alt"],
  ["Option", "alt"],
]);

/** Parses a text like "CmdOrCtrl+Shift+]"; null for an unknown key or modifier. */
export function parseChord(chord: string): ParsedChord | null {
  // "+" is both separator and key, so a combination ending in it means the plus key. Without any
  // "+", `lastIndexOf` gives -1 and the slice starts at 0, making the whole text the key.
  const key = chord.endsWith("+") ? "+" : chord.slice(chord.lastIndexOf("+") + 1);
  if (key === "") return null;
  const parsed: ParsedChord = { mod: false, shift: false, alt: false, key: key.toLowerCase() };
  // For "CmdOrCtrl+Shift+]", cutting off the key leaves "CmdOrCtrl+Shift+", which splits into two
  // modifiers and an empty text; the latter is skipped.
  for (const name of chord.slice(0, -key.length).split("+")) {
    if (name === "") continue;
    const modifier = MODIFIERS.get(name);
    if (!modifier) return null;
    parsed[modifier] = true;
  }
  return parsed;
}

/**
 * Compares parsed forms, so "Ctrl+w" is reserved like "CmdOrCtrl+W", but "CmdOrCtrl+Shift+W" is
 * not, because Shift must match too.
 */
export function isReservedChord(chord: string): boolean {
  return RESERVED.some((reserved) => isSameChord(reserved, chord));
}

export function isBindableChord(chord: string): boolean {
  const parsed = parseChord(chord);
  // Without Cmd, Ctrl or Alt the combination would collide with ordinary typing; Shift alone only
  // makes a capital letter.
  if (!parsed || !(parsed.mod || parsed.alt) || isReservedChord(chord)) return false;
  const { key } = parsed;
  // The key was put in lower case by `parseChord`, so the names are too before they are compared:
  // "PageDown" matches as "pagedown".
  return (
    /^(?:f\d{1,2}|[a-z0-9])$/.test(key) ||
    PUNCTUATION.includes(key) ||
    Object.values(NAMED_KEYS).some((name) => name.toLowerCase() === key)
  );
}

/** The present key combination for an action, or null when there is none. */
export function shellChord(id: string, overrides: ShortcutOverrides): string | null {
  const found = SHELL_BINDINGS.find((candidate) => candidate.id === id);
  if (!found) return null;
  const override = overrides[id];
  // The empty text must be handled before the check below, which would reject it and bring back
  // the default that the person removed.
  if (override === "") return null;
  return override !== undefined && isBindableChord(override) ? override : found.chord;
}

/** The valid entries of an unchecked value: known actions with another combination than the default. */
export function readShortcutOverrides(raw: unknown): ShortcutOverrides {
  const overrides: ShortcutOverrides = {};
  for (const [id, chord] of Object.entries(asRecord(raw) ?? {})) {
    const known = SHELL_BINDINGS.find((candidate) => candidate.id === id);
    // Defaults are left out, so the result holds only real differences and an action without an
    // entry follows the table.
    if (!known || typeof chord !== "string" || chord === known.chord) continue;
    // Each entry is judged by itself: the same combination for two actions is kept for both.
    if (chord === "" || isBindableChord(chord)) overrides[id] = chord;
  }
  return overrides;
}

function binding(
  id: string,
  group: ShellBinding["group"],
  label: () => string,
  keys: string,
  intent: ShellIntent,
): ShellBinding {
  return {
    id,
    group,
    // A getter, since a plain property would keep the language in use when the table was built.
    // Spreading a binding into a new object would freeze its label in the same way.
    get label() {
      return label();
    },
    chord: `CmdOrCtrl+${keys}`,
    intent,
  };
}

function isSameChord(one: string, other: string): boolean {
  const [left, right] = [parseChord(one), parseChord(other)];
  // A text that can't be parsed equals nothing, not even itself.
  if (!left || !right) return false;
  return (
    left.mod === right.mod && left.shift === right.shift && left.alt === right.alt && left.key === right.key
  );
}
