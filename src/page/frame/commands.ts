import { commands } from "../store/area.ts";

/** What the window itself does, whatever it shows. */
export const frameCommands = commands({
  tab: ({ areas, go }, { tab }) => {
    if (areas.some((area) => area.kind === "main" && area.tab === tab)) go.toTab(tab);
  },
  historyBack: ({ go }) => go.back(),
  historyForward: ({ go }) => go.forward(),
  toggleSidebar: ({ layout }) => {
    layout.sidebarHidden.value = !layout.sidebarHidden.peek();
  },
  shortcuts: ({ dialog }) => {
    dialog.value = "shortcuts";
  },
});
