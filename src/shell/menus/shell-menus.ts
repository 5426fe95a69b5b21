/*
 * Draws menus over a window's views and runs the action that the user picks. A menu's actions are
 * flattened into one list, the drawn items carry only their place in it, and the overlay answers
 * with such a place. The application menu isn't drawn here: only its actions that claim keys are
 * kept, for later key presses.
 */
import type {
  KeyPress,
  MenuAction,
  MenuBar,
  MenuItem,
  Menus,
  Point,
  ShellWindow,
  SpellChecker,
} from "../contract.ts";
import type { DrawnItem, OverlayCalls } from "../frame/overlays.ts";
import { matchesKeys, shownKeys } from "../pages/keys.ts";
import type { Window } from "../windows/shell-window.ts";

/** Returns the functions that draw above the views of a window, if it is open. */
export type OverlaysOf = (window: ShellWindow | undefined) => OverlayCalls | undefined;

export class ShellMenus implements Menus {
  readonly spellChecker: SpellChecker;
  readonly #overlays: OverlaysOf;
  readonly #dark: () => boolean;
  #claimed: MenuAction[] = [];

  constructor(overlays: OverlaysOf, dark: () => boolean, spellChecker: SpellChecker) {
    this.#overlays = overlays;
    this.#dark = dark;
    this.spellChecker = spellChecker;
  }

  setApplicationMenu(menus: MenuItem[]): void {
    // A missing `enabled` counts as enabled. This is decided now, so a later change needs another
    // call.
    this.#claimed = allActions(menus).filter(({ claimsKeys, enabled }) => claimsKeys && enabled !== false);
  }

  async popup(window: ShellWindow, items: MenuItem[], at: Point, bar?: MenuBar): Promise<string | null> {
    const actions = allActions(items);
    const overlays = this.#overlays(window);
    if (!overlays || actions.length === 0) return null;
    const { typist } = window as Window;
    const names = bar && { names: bar.names, current: bar.current };
    // The window may close while its menu is open.
    const place = await overlays.menu(drawn(items, actions), at, this.#dark(), names).catch(() => null);
    // The answer is a place, null if nothing was picked, or an object naming another menu of the
    // bar.
    if (place !== null && typeof place === "object") {
      // The keyboard stays with the next menu, so don't return it to the page.
      bar?.go(place.name);
      return null;
    }
    // Focus returns before the action runs, so an action that moves the focus keeps its effect.
    typist?.focus();
    const picked = place === null ? undefined : actions[place];
    picked?.run?.();
    return picked?.id ?? null;
  }

  /** Runs the item for a key press that the page didn't use. */
  press(press: KeyPress): void {
    this.#claimed.find(({ keys }) => keys && matchesKeys(press, keys))?.run?.();
  }
}

/**
 * Depth first: A, a submenu of B and C, then D get places 0, 1, 2 and 3.
 */
function allActions(items: MenuItem[]): MenuAction[] {
  return items.flatMap((item) => {
    if (item.kind === "separator") return [];
    return item.kind === "submenu" ? allActions(item.items) : [item];
  });
}

function drawn(items: MenuItem[], actions: MenuAction[]): DrawnItem[] {
  return items.map((item) => {
    if (item.kind === "separator") return { kind: "separator" };
    const { label } = item;
    if (item.kind === "submenu") return { kind: "submenu", label, items: drawn(item.items, actions) };
    // `indexOf` compares identity, so `actions` must hold these same objects, including those of
    // submenus.
    return {
      kind: "item",
      place: actions.indexOf(item),
      label,
      enabled: item.enabled !== false,
      ...(item.icon && { icon: item.icon }),
      ...(item.keys && { keys: shownKeys(item.keys) }),
    };
  });
}
