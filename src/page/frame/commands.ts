import { notOfferedText } from "../../shared/activity-texts/not-offered.ts";
import { commands, surfaceArea } from "../store/area.ts";
import { tellBriefly } from "../store/window/brief-notice.ts";
import { panelsOf } from "../store/workbench.ts";
import { ShortcutsDialog } from "./keyboard/shortcuts-dialog.tsx";

/** Below this width, an open side panel replaces the sidebar. */
export const NARROW = "(max-width: 1179px)";

export const shortcuts = surfaceArea({ id: "shortcuts", surface: ShortcutsDialog });

/** Commands of the window itself. */
export const frameCommands = commands({
  tab: (workbench, { tab, page }) => {
    const { areas, go } = workbench;
    if (areas.some((area) => area.kind === "main" && area.tab === tab)) go.toTab(tab, page);
    else tellBriefly(workbench, notOfferedText());
  },
  historyBack: ({ go }) => go.back(),
  historyForward: ({ go }) => go.forward(),
  toggleSidebar: (workbench) => {
    const { layout } = workbench;
    const hasPanel = panelsOf(workbench).some(({ id }) => id === layout.panel.peek());
    // When the panel covers the sidebar, showing the sidebar closes the panel.
    const isCovered = hasPanel && window.matchMedia(NARROW).matches;
    if (isCovered) layout.panel.value = null;
    layout.sidebarHidden.value = !isCovered && !layout.sidebarHidden.peek();
  },
  shortcuts: ({ dialog }) => {
    dialog.value = shortcuts.id;
  },
});
