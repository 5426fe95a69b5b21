/** The text field for the agent, to which the focus returns. */
export const CONSOLE = "[data-console]";
/** The parts of the window in the order in which F6 goes through them. */
const REGION = "[data-region]";

/** The focused pane if there are several, else the whole document. */
export const focusedPane = (): ParentNode => document.querySelector("[data-pane][aria-current]") ?? document;

/** Focuses the console; false when there is none. */
export function focusConsole(within = focusedPane()): boolean {
  const console = within.querySelector<HTMLElement>(CONSOLE);
  console?.focus();
  return console !== null;
}

/** Focuses the console of a session's pane at once, so that the next key press already arrives there. */
export function focusPane(draftId: string): void {
  const pane = document.querySelector(`[data-pane="${CSS.escape(draftId)}"]`);
  if (pane) focusConsole(pane);
}

/** Gives the focus back to an element, or to the text field of the pane to which the person has gone meanwhile. */
export function returnFocus(element: HTMLElement): void {
  const pane = element.closest("[data-pane]");
  if (pane && !pane.hasAttribute("aria-current")) focusConsole();
  else element.focus();
}

/** Begins to rename the open session or conversation by its title, where there is one. */
export const renameOpen = (): void => focusedPane().querySelector<HTMLElement>("[data-title]")?.click();

/** Moves the focus to the next or previous part of the window. */
export function stepRegion(isForward: boolean): void {
  const regions = [...document.querySelectorAll<HTMLElement>(REGION)].filter((region) => entryOf(region));
  const current = regions.findIndex((region) => region.contains(document.activeElement));
  const step = isForward ? 1 : -1;
  const start = current < 0 && !isForward ? 0 : current;
  const next = regions[(start + step + regions.length) % regions.length];
  if (next) entryOf(next)?.focus();
}

/** Where the focus goes in a region: the text field, else the selected entry, else the first element. */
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
