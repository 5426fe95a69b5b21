import { notOfferedText } from "../../shared/shell-texts/not-offered.ts";
import { commands, surfaceArea } from "../store/area.ts";
import { panelsOf } from "../store/workbench.ts";
import { ShortcutsDialog } from "./keyboard/shortcuts-dialog.tsx";

export const shortcuts = surfaceArea({ id: "shortcuts", surface: ShortcutsDialog });

/** What the window itself does, whatever it shows. */
export const frameCommands = commands({
  tab: ({ areas, go, notice }, { tab }) => {
    if (areas.some((area) => area.kind === "main" && area.tab === tab)) go.toTab(tab);
    else notice.value = notOfferedText();
  },
  historyBack: ({ go }) => go.back(),
  historyForward: ({ go }) => go.forward(),
  toggleSidebar: (workbench) => {
    const { layout } = workbench;
    const hasPanel = panelsOf(workbench).some(({ id }) => id === layout.panel.peek());
    // Where there is room for one of the two, whoever wants the sidebar has had enough of the panel.
    const isCovered = hasPanel && window.matchMedia("(max-width: 1179px)").matches;
    if (isCovered) layout.panel.value = null;
    layout.sidebarHidden.value = !isCovered && !layout.sidebarHidden.peek();
  },
  shortcuts: ({ dialog }) => {
    dialog.value = shortcuts.id;
  },
});
