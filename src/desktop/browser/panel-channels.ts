import {
  type BrowserAutomationState,
  type BrowserBounds,
  type BrowserControlRequest,
  type BrowserState,
  type DefaultBrowser,
  EMPTY_BROWSER_STATE,
  type ForwardedShortcut,
  MAX_BROWSER_TABS,
  UNKNOWN_DEFAULT_BROWSER,
} from "../../shared/browser/browser-state.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asNumber, asRecord, asString } from "../../shared/text/json-values.ts";
import type { Partition, Remove, Sender, Shell, ShellWindow } from "../../shell/contract.ts";
import { browserAddress } from "./address.ts";
import type { BrowserAutomation } from "./automation/automation.ts";
import type { BrowserHistory } from "./history.ts";
import type { ChromeCookieImporter } from "./import/chrome-cookies.ts";
import type { BrowserTabs } from "./tabs/browser-tabs.ts";

const MAX_ID = 128;
const MAX_SESSION_ID = 256;
const MAX_BROWSER_NAME = 128;
const MAX_ICON = 256 * 1024;

interface PanelServices {
  shell: Shell;
  window(): ShellWindow | undefined;
  tabs: BrowserTabs;
  automation: BrowserAutomation;
  history: BrowserHistory;
  importer: Pick<ChromeCookieImporter, "profiles" | "import">;
  partition: Partition;
  sessionExists(id: string): boolean;
}

interface PanelPushes {
  state: BrowserState;
  "automation/state": BrowserAutomationState;
  shortcut: ForwardedShortcut;
}

/** Sends a message to the main window's page, if there is one. */
export function tellPanel<Name extends keyof PanelPushes>(
  window: ShellWindow | undefined,
  name: Name,
  value: PanelPushes[Name],
): void {
  if (window && !window.destroyed && !window.page.destroyed) window.page.send(channel(name), value);
}

/** Handles the messages of the browser panel. Only the main window's own page may send them. */
export function openPanelChannels(services: PanelServices): Remove[] {
  const { shell, tabs, automation, history, importer, partition } = services;
  const isOwner = ({ page, mainFrame }: Sender) => mainFrame && page === services.window()?.page;
  const answer = <Answer>(
    name: string,
    otherwise: Answer,
    run: (value: unknown) => Answer | Promise<Answer>,
  ) => shell.channels.handle(channel(name), (from, value) => (isOwner(from) ? run(value) : otherwise));
  const hear = (name: string, run: (value: unknown) => void) =>
    shell.channels.listen(channel(name), (from, value) => {
      if (isOwner(from)) run(value);
    });
  const control = <Answer>(name: string, run: (value: unknown) => Answer) =>
    shell.channels.handle(channel(name), (from, value) => {
      if (!isOwner(from)) throw new Error("Unauthorized browser sender.");
      return run(value);
    });
  /** When the person does something with a page, the agent loses control of it. */
  const steer = (name: string, run: (navigation: NonNullable<typeof tabs.current>["navigation"]) => void) =>
    hear(name, () => {
      if (!tabs.current) return;
      automation.takeControl();
      run(tabs.current.navigation);
    });
  const openOutside = async (address: unknown) => {
    const url = browserAddress(address);
    if (url) await shell.system.openAddress(url);
  };

  return [
    answer("state/get", { ...EMPTY_BROWSER_STATE }, () => ({
      ...(tabs.current?.navigation.state ?? EMPTY_BROWSER_STATE),
    })),
    hear("bounds", (value) => {
      const bounds = readBounds(value, services.window()?.contentSize.width);
      if (bounds) tabs.setBounds(bounds);
    }),
    hear("visible", (value) => {
      if (typeof value === "boolean") tabs.setVisible(value);
    }),
    hear("context", (value) => {
      const id = asString(value);
      const isKnown = id !== null && id.length <= MAX_SESSION_ID && services.sessionExists(id);
      if (value === null || isKnown) tabs.setSession(id);
    }),
    answer("navigate", undefined, async (address) => {
      if (!tabs.current && tabs.isFull) throw new Error(fullText());
      const tab = tabs.current ?? tabs.open(null);
      automation.takeControl();
      await tab.navigation.navigate(address);
    }),
    steer("back", (navigation) => navigation.go("back")),
    steer("forward", (navigation) => navigation.go("forward")),
    steer("reload", (navigation) => navigation.reload()),
    steer("stop", (navigation) => navigation.stop()),
    hear("focus", () => {
      if (tabs.current && tabs.isShown(tabs.current)) tabs.current.view.page.focus();
    }),
    answer("open-external", undefined, () => openOutside(tabs.current?.navigation.state.url)),
    answer("open-system", undefined, openOutside),
    answer("import/profiles", { profiles: [], failure: "profiles-unreadable" }, () => importer.profiles()),
    answer("import/cookies", { ok: false, failure: "profile-missing" }, (id) =>
      importer.import(asString(id)?.slice(0, MAX_ID) ?? "", partition),
    ),
    answer("data/clear", undefined, async () => {
      automation.clear();
      tabs.closeAll();
      const [cleared] = await Promise.allSettled([partition.clear()]);
      history.clear();
      if (cleared.status === "rejected") throw cleared.reason;
    }),
    answer("history/list", [], () => history.list()),
    answer("history/remove", false, (id) => history.remove(asString(id)?.slice(0, MAX_ID) ?? "")),
    answer("default/get", { ...UNKNOWN_DEFAULT_BROWSER }, () => defaultBrowser(shell)),
    control("automation/get", () => automation.state()),
    control("automation/control", (value) => {
      const request = asRecord(value);
      if (!request) throw new Error("Invalid browser control.");
      return automation.control(readControl(request));
    }),
  ];
}

const channel = (name: string) => `vorq:browser/${name}`;

function readBounds(value: unknown, windowWidth = 0): BrowserBounds | null {
  const bounds = asRecord(value);
  const zoom = windowWidth / (asNumber(bounds?.pageWidth) || windowWidth) || 1;
  const sides = [bounds?.x, bounds?.y, bounds?.width, bounds?.height].map(asNumber);
  const [x, y, width, height] = sides.map((side) => side && Math.max(0, Math.trunc(side * zoom)));
  if (x == null || y == null || width == null || height == null) return null;
  return { x, y, width, height };
}

/** Unknown commands are passed on, to be refused with their name. */
function readControl(request: Record<string, unknown>): BrowserControlRequest {
  const tabId = asString(request.tabId);
  const sessionId = asString(request.sessionId);
  const [width, height] = [asNumber(request.width), asNumber(request.height)];
  return {
    command: request.command as BrowserControlRequest["command"],
    ...(tabId !== null && { tabId }),
    ...(sessionId !== null && { sessionId }),
    ...(width !== null && { width }),
    ...(height !== null && { height }),
  };
}

async function defaultBrowser({ system }: Shell): Promise<DefaultBrowser> {
  const { name, icon } = await system.defaultBrowser().catch(() => UNKNOWN_DEFAULT_BROWSER);
  const isPicture = icon?.startsWith("data:image/") && icon.length <= MAX_ICON;
  return {
    name: name
      .trim()
      .replace(/\.desktop$/i, "")
      .slice(0, MAX_BROWSER_NAME),
    icon: isPicture ? icon : null,
  };
}

const fullText = () =>
  t(
    `Já há ${MAX_BROWSER_TABS} páginas abertas, contando as dos agentes. Feche uma delas para abrir outra.`,
    `${MAX_BROWSER_TABS} pages are already open, including the agents'. Close one of them to open another.`,
  );
