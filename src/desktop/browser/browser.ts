import { join } from "node:path";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { getEntry } from "../../host/sessions/registry-store.ts";
import type { Desktop } from "../desktop.ts";
import { BrowserAutomation } from "./automation/automation.ts";
import { BrowserHistory } from "./history.ts";
import { ChromeCookieImporter } from "./import/chrome-cookies.ts";
import { openPanelChannels, tellPanel } from "./panel-channels.ts";
import { BrowserTabs } from "./tabs/browser-tabs.ts";

/** The browser inside the workbench, for the person and for agents. */
export function browser({ shell, mainWindow }: Pick<Desktop, "shell" | "mainWindow">): Subsystem {
  const partition = shell.partition("persist:browser");
  const history = new BrowserHistory(join(shell.folders.userData, "browser-history.json"));
  const isArchived = (id: string) => getEntry(id)?.archived === true;
  const sessionExists = (id: string) => getEntry(id) !== undefined && !isArchived(id);
  const tabs: BrowserTabs = new BrowserTabs({
    ...{ window: mainWindow, partition, history },
    get home() {
      return shell.home;
    },
    showState: (state) => tellPanel(mainWindow(), "state", state),
    pressed(shortcut) {
      // The text field that the key combination opens needs the focus.
      mainWindow()?.page.focus();
      tellPanel(mainWindow(), "shortcut", shortcut);
    },
    changed: () => automation.changed(),
    placed: (tab) => automation.placed(tab),
    windowClosed: () => automation.clear(),
  });
  const automation = new BrowserAutomation({
    ...{ tabs, sessionExists },
    publish: (state) => tellPanel(mainWindow(), "automation/state", state),
  });
  const importer = new ChromeCookieImporter();
  const channels = openPanelChannels({
    ...{ shell, window: mainWindow, tabs, automation, history, importer, partition, sessionExists },
  });
  return {
    carriesOut: { browser: automation },
    keeper: {
      forget: (sessionId) => automation.releaseSession(sessionId),
      move: (from, to) => automation.moveSession(from, to),
    },
    hear: ({ kind }) => {
      if (kind === "sessions-changed") automation.releaseArchived(isArchived);
    },
    dispose() {
      automation.dispose();
      for (const close of channels) close();
      tabs.closeAll();
      history.dispose();
    },
  };
}
