import { notOfferedText } from "../../shared/shell-texts/not-offered.ts";
import { commands, surfaceArea } from "../store/area.ts";
import { ShortcutsDialog } from "./shortcuts-dialog.tsx";

export const shortcuts = surfaceArea({ id: "shortcuts", surface: ShortcutsDialog });

/** What the window itself does, whatever it shows. */
export const frameCommands = commands({
  tab: ({ areas, go, notice }, { tab }) => {
    if (areas.some((area) => area.kind === "main" && area.tab === tab)) go.toTab(tab);
    else notice.value = notOfferedText();
  },
  historyBack: ({ go }) => go.back(),
  historyForward: ({ go }) => go.forward(),
  toggleSidebar: ({ layout }) => {
    layout.sidebarHidden.value = !layout.sidebarHidden.peek();
  },
  shortcuts: ({ dialog }) => {
    dialog.value = shortcuts.id;
  },
});
