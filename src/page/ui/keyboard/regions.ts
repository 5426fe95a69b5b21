/** Where one writes to the agent: the place to which the keyboard returns. */
export const CONSOLE = "[data-console]";
/** The parts of the window in the order in which F6 goes through them. */
const REGION = "[data-region]";

/** Of several panes the one that the keyboard belongs to; else the whole window. */
export const focusedPane = (): ParentNode => document.querySelector("[data-pane][aria-current]") ?? document;

/** Answers whether there is one. */
export function focusConsole(within = focusedPane()): boolean {
  const console = within.querySelector<HTMLElement>(CONSOLE);
  console?.focus();
  return console !== null;
}

/** Puts the focus into the next part of the window, or the one before. */
export function stepRegion(isForward: boolean): void {
  const regions = [...document.querySelectorAll<HTMLElement>(REGION)].filter((region) => entryOf(region));
  const current = regions.findIndex((region) => region.contains(document.activeElement));
  const step = isForward ? 1 : -1;
  const start = current < 0 && !isForward ? 0 : current;
  const next = regions[(start + step + regions.length) % regions.length];
  if (next) entryOf(next)?.focus();
}

/** Where one wants to begin in a region: at the text, at what is chosen in a list, else at the first thing. */
const ENTRIES = [
  CONSOLE,
  "[data-stop]:is([aria-current], [aria-selected='true'])",
  "[data-stop][tabindex='0']",
  "input:checked",
  "button:not([tabindex='-1'], :disabled), input:not(:disabled), textarea",
];

function entryOf(region: HTMLElement): HTMLElement | undefined {
  for (const entry of ENTRIES) {
    const found = [...region.querySelectorAll<HTMLElement>(entry)].find((element) =>
      element.checkVisibility(),
    );
    if (found) return found;
  }
  return undefined;
}
