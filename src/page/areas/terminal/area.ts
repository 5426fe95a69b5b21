import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { commands, panelArea } from "../../store/area.ts";
import { panelsOf } from "../../store/workbench.ts";
import { focusConsole } from "../../ui/keyboard/regions.ts";
import { texts } from "./texts.ts";
import { holdKeyboard } from "./typed-ahead.ts";

const ID = "terminal";
const KEYBOARD = ".terminals .screen-place textarea";
/** Where this folder has no terminal yet. */
const OPEN = ".terminals .empty button";

export const terminal = panelArea({
  id: ID,
  icon: "terminal",
  title: texts.title,
  offered: (session) => session.folder.value !== CLOUD_FOLDER,
  load: () => import("./terminals.tsx"),
});

export const terminalCommands = commands({
  /** Shows it and puts the keyboard there; from there it leads back. */
  terminal(workbench) {
    const { go, layout, notice } = workbench;
    if (go.place.peek().tab !== "agent") go.toTab("agent");
    if (!panelsOf(workbench).some(({ id }) => id === ID)) {
      notice.value = texts.needsSession();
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
      holdKeyboard();
      document.querySelector<HTMLElement>(OPEN)?.click();
    }
  },
});
