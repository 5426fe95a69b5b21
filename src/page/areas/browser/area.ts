import { errorMessage } from "../../../shared/text/error-message.ts";
import { commands, panelArea } from "../../store/area.ts";
import { BROWSER } from "../../store/window/agent-panels.ts";
import { tellPanelIsMissing } from "../../store/window/missing-panel.ts";
import { panelsOf } from "../../store/workbench.ts";
import { browsingSession } from "./browsing-session.ts";
import { texts } from "./texts.ts";

export const browser = panelArea({
  id: BROWSER,
  icon: "globe",
  title: texts.title,
  offered: () => true,
  load: () => import("./browser.tsx"),
});

export const browserCommands = commands({
  toggleBrowser(workbench) {
    const { go, layout } = workbench;
    const isInSight = go.place.peek().tab === "agent" && layout.panel.peek() === BROWSER;
    go.toTab("agent");
    if (panelsOf(workbench).some(({ id }) => id === BROWSER)) layout.panel.value = isInSight ? null : BROWSER;
    else tellPanelIsMissing(workbench, BROWSER, texts.needsSession());
  },
  openBrowser(workbench, { url }) {
    const { go, host, layout, notice } = workbench;
    go.toTab("agent");
    const place = go.place.peek();
    // A session that doesn't exist yet has no side panel.
    if (place.tab !== "agent" || !panelsOf(workbench).some(({ id }) => id === BROWSER)) {
      void host.browser.openSystem(url);
      return;
    }
    layout.panel.value = BROWSER;
    host.browser.setContext(browsingSession(workbench, place.session));
    host.browser.navigate(url).catch((error) => {
      notice.value = errorMessage(error);
    });
  },
});
