import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { commands, panelArea } from "../../store/area.ts";
import { panelsOf } from "../../store/workbench.ts";
import { focusConsole } from "../../ui/regions.ts";
import { texts } from "./texts.ts";

const ID = "terminal";
const KEYBOARD = ".terminals .screen-place textarea";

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
      // A terminal that comes up takes the keyboard only when nobody is writing.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      layout.panel.value = ID;
    } else if (keyboard && document.activeElement === keyboard) {
      layout.panel.value = null;
      focusConsole();
    } else keyboard?.focus();
  },
});
