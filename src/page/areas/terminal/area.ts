/*
 * Registers the terminal panel and the command that toggles it. The command works from two pieces
 * of state, the open panel in the layout and the element that has the keyboard, and opens, focuses
 * or closes accordingly. It needs the agent tab, so it goes there before it checks which panels
 * exist.
 */
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { commands, panelArea } from "../../store/area.ts";
import { tellPanelIsMissing } from "../../store/window/missing-panel.ts";
import { panelsOf } from "../../store/workbench.ts";
import { focusConsole } from "../../ui/keyboard/regions.ts";
import { texts } from "./texts.ts";
import { holdKeyboard } from "./typed-ahead.ts";

/**
 * Must stay the same for the registration, the check for a missing panel and the value of
 * layout.panel.
 */
const ID = "terminal";
const KEYBOARD = ".terminals .screen-place textarea";
/** The button shown while the folder has no terminal. */
const OPEN = ".terminals .empty button";

export const terminal = panelArea({
  id: ID,
  icon: "terminal",
  title: texts.title,
  offered: (session) => session.folder.value !== CLOUD_FOLDER,
  load: () => import("./terminals.tsx"),
});

export const terminalCommands = commands({
  /** Shows the terminal and moves the keyboard there; called from there, it moves the keyboard back. */
  terminal(workbench) {
    const { go, layout } = workbench;
    if (go.place.peek().tab !== "agent") go.toTab("agent");
    if (!panelsOf(workbench).some(({ id }) => id === ID)) {
      // Read again, because toTab may just have changed the place.
      const place = go.place.peek();
      const isInCloud = place.tab === "agent" && place.session.folder.peek() === CLOUD_FOLDER;
      tellPanelIsMissing(workbench, ID, isInCloud ? texts.notInCloud() : texts.needsSession());
      return;
    }
    const keyboard = document.querySelector<HTMLElement>(KEYBOARD);
    if (layout.panel.peek() !== ID) {
      holdKeyboard();
      layout.panel.value = ID;
    } else if (keyboard && document.activeElement === keyboard) {
      layout.panel.value = null;
      focusConsole();
    } else if (keyboard) keyboard.focus();
    else {
      // Without a terminal there is no field to focus, so this presses the button of the empty
      // panel.
      holdKeyboard();
      document.querySelector<HTMLElement>(OPEN)?.click();
    }
  },
});
