/**
 * Draws the window's icons as inline SVG, each from one path string looked up by name. The keys of
 * the path table are also the type of the allowed names, so a misspelt icon is a type error and an
 * added entry can be used at once. Symbols from the host are plain strings and take a longer way:
 * they are first translated to one of these names, with a fallback for those not listed. Paths
 * must fit a square of 16 units, the view box in which they are drawn.
 */
const PATHS = {
  plus: "M8 3v10M3 8h10",
  search: "M7 12A5 5 0 1 0 7 2a5 5 0 0 0 0 10M10.7 10.7 14 14",
  terminal: "M2 3h12v10H2zM4.5 6l2 2-2 2M8.5 10.5h3",
  pencil: "M3 13l.7-3L10.5 3.2a1.2 1.2 0 0 1 1.7 0l.6.6a1.2 1.2 0 0 1 0 1.7L6 12.3z",
  file: "M4 2h5l3 3v9H4zM9 2v3h3",
  folder: "M2 4h4l1.5 1.5H14V13H2z",
  globe: "M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12M2 8h12M8 2c-4 4-4 8 0 12M8 2c4 4 4 8 0 12",
  agent: "M4 4h8v8H4zM6.5 4V2M9.5 4V2M6.5 14v-2M9.5 14v-2M4 6.5H2M4 9.5H2M14 6.5h-2M14 9.5h-2",
  check: "M3 8.5 6.5 12 13 4.5",
  cross: "M4 4l8 8M12 4l-8 8",
  right: "M6 3.5 10.5 8 6 12.5",
  down: "M3.5 6 8 10.5 12.5 6",
  up: "M3.5 10 8 5.5 12.5 10",
  left: "M10 3.5 5.5 8l4.5 4.5",
  branch:
    "M4.5 5.5v5M4.5 5.5a1.5 1.5 0 1 0 0-3 1.5 1.5 0 0 0 0 3M4.5 13.5a1.5 1.5 0 1 0 0-3 1.5 1.5 0 0 0 0 3M11.5 5.5a1.5 1.5 0 1 0 0-3 1.5 1.5 0 0 0 0 3M11.5 5.5c0 3-7 2-7 5",
  changes: "M8 2.5v7M4.5 6h7M4.5 13h7",
  board: "M2 3h5v4H2zM9 9h5v4H9zM4.5 7v4H9",
  gear: "M2 5h6M11 5h3M2 11h3M8 11h6M9.5 6.5a1.5 1.5 0 1 0 0-3 1.5 1.5 0 0 0 0 3M6.5 12.5a1.5 1.5 0 1 0 0-3 1.5 1.5 0 0 0 0 3",
  clock: "M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12M8 5v3.2l2 1.3",
  microphone: "M8 10a2 2 0 0 0 2-2V4a2 2 0 0 0-4 0v4a2 2 0 0 0 2 2M4 8a4 4 0 0 0 8 0M8 12v2.5",
  clip: "M12.5 7.5 7.8 12.2a2.8 2.8 0 0 1-4-4L9 3a1.9 1.9 0 0 1 2.7 2.7L6.8 10.6a.9.9 0 0 1-1.3-1.3L9.7 5",
  send: "M8 13V3.5M4 7.5l4-4 4 4",
  stop: "M4.5 4.5h7v7h-7z",
  sidebar: "M2 3h12v10H2zM6 3v10",
  panel: "M2 3h12v10H2zM9.5 3v10",
  more: "M3.5 8h.01M8 8h.01M12.5 8h.01",
  thought: "M2 4.5h12M2 8h9M2 11.5h5",
  undo: "M5.5 3 2.5 6l3 3M2.5 6H10a3.5 3.5 0 0 1 0 7H6",
  reload: "M13 8a5 5 0 1 1-1.5-3.6M13 2v3h-3",
  out: "M6 3H3v10h10v-3M9 2.5h4.5V7M13 3 7.5 8.5",
  document: "M3 2h10v12H3zM5.5 5h5M5.5 8h5M5.5 11h3",
  list: "M6 4h8M6 8h8M6 12h8M2.5 4h.01M2.5 8h.01M2.5 12h.01",
  lock: "M4 7h8v6H4zM5.5 7V5a2.5 2.5 0 0 1 5 0v2",
  bookmark: "M4.5 2.5h7v11L8 10.6l-3.5 2.9z",
  copy: "M6 6h7.5v7.5H6zM10 6V2.5H2.5V10H6",
  pin: "M5.5 2.5h5M6 2.5v4L4 9h8l-2-2.5v-4M8 9v4.5",
  tool: "M13 4.6 10.9 6.7 9.3 5.1 11.4 3a3.3 3.3 0 0 0-4.3 4.3L3 11.4A1.13 1.13 0 0 0 4.6 13l4.1-4.1A3.3 3.3 0 0 0 13 4.6",
  spark: "M8 2l1.6 4.4L14 8l-4.4 1.6L8 14 6.4 9.6 2 8l4.4-1.6z",
  question: "M8 14A6 6 0 1 0 8 2a6 6 0 0 0 0 12M6.3 6.5a1.7 1.7 0 1 1 2.5 1.5c-.5.3-.8.5-.8 1M8 11.2h.01",
} as const;

/**
 * Derived from the table's keys, so there is no second list to keep in step.
 */
export type IconName = keyof typeof PATHS;

export function Icon({ name, class: className = "" }: { name: IconName; class?: string }) {
  // Hidden from screen readers, so a button with nothing but an icon needs a label of its own. The
  // name also becomes a class: "plus" gives "icon icon-plus".
  return (
    <svg class={`icon icon-${name} ${className}`} viewBox="0 0 16 16" aria-hidden="true">
      <path d={PATHS[name]} />
    </svg>
  );
}

/** The icon for a symbol name that the host uses for an activity or a tool. */
export function symbolIcon(symbol: string): IconName {
  // A symbol without an entry, such as "star", gives "tool". The table is a constant further down,
  // so this may only be called once the module has been evaluated.
  return SYMBOLS[symbol] ?? "tool";
}

/**
 * Several symbols may share an icon: "cpu" stands alone, but "globe" and "binoculars" both give
 * "globe".
 */
const SYMBOLS: Record<string, IconName> = {
  terminal: "terminal",
  pencil: "pencil",
  "doc.text": "file",
  magnifyingglass: "search",
  "folder.badge.questionmark": "search",
  folder: "folder",
  cpu: "agent",
  globe: "globe",
  binoculars: "globe",
  "puzzlepiece.extension": "spark",
  checklist: "list",
  "questionmark.bubble": "question",
  brain: "thought",
  "text.alignleft": "thought",
};
