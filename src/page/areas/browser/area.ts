import { errorMessage } from "../../../shared/text/error-message.ts";
import { commands, panelArea } from "../../store/area.ts";
import { panelsOf } from "../../store/workbench.ts";
import { texts } from "./texts.ts";

const ID = "browser";

export const browser = panelArea({
  id: ID,
  icon: "globe",
  title: texts.title,
  offered: () => true,
  load: () => import("./browser.tsx"),
});

export const browserCommands = commands({
  toggleBrowser: ({ layout }) => {
    layout.panel.value = layout.panel.peek() === ID ? null : ID;
  },
  openBrowser(workbench, { url }) {
    const { go, host, layout, notice } = workbench;
    go.toTab("agent");
    const place = go.place.peek();
    // A session that does not exist yet has no side panel.
    if (place.tab !== "agent" || !panelsOf(workbench).some(({ id }) => id === ID)) {
      void host.browser.openSystem(url);
      return;
    }
    layout.panel.value = ID;
    host.browser.setContext(place.session.id.peek());
    host.browser.navigate(url).catch((error) => {
      notice.value = errorMessage(error);
    });
  },
});
