import {
  type BrowserAutomationState,
  type BrowserState,
  EMPTY_BROWSER_STATE,
  MAX_BROWSER_TABS,
} from "../../../shared/browser/browser-state.ts";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";
import { type Recording, record } from "../../host/recording.ts";
import { running } from "../code/recording.ts";

const now = Date.now();
const nothing = () => () => {};

const cart: BrowserState = {
  ...EMPTY_BROWSER_STATE,
  url: "http://localhost:5173/carrinho",
  title: "Carrinho",
  canGoBack: true,
  ready: true,
};

const tab = {
  sessionId: "s1",
  url: cart.url,
  title: cart.title,
  paused: false,
  activity: null,
  viewport: null,
};

const atWorkState: BrowserAutomationState = {
  ...{ sessionId: "s1", activeTabId: "t1", paused: false, activity: "click", viewport: null },
  tabs: [
    { ...tab, id: "t1", activity: "click" },
    { ...tab, id: "t2", url: "https://entregas.example/tabela", title: "Catálogo de frete" },
  ],
};

const nobody: BrowserAutomationState = {
  ...{ sessionId: null, activeTabId: null, paused: false, activity: null, viewport: null },
  tabs: [],
};

/** A recording can't contain a web page, so its place stays empty. */
function shows(
  page: BrowserState,
  automation: BrowserAutomationState,
  more: Partial<BrowserApi> = {},
): Recording {
  return record({
    ...running,
    kept: { workbench: { panel: "browser" } },
    browser: {
      getState: async () => page,
      automationState: async () => automation,
      automationControl: async ({ command }) => ({ ...automation, paused: command === "take_control" }),
      defaultBrowser: async () => ({ name: "Firefox", icon: null }),
      history: async () => [
        { id: "1", url: cart.url, title: "Seu carrinho", visitedAt: now - 60_000 },
        { id: "2", url: "https://entregas.example/tabela", title: "", visitedAt: now - 26 * 3_600_000 },
      ],
      importProfiles: async () => ({
        profiles: [
          { id: "Default", name: "Trabalho", account: "ana@praca.example" },
          { id: "Profile 1", name: "Pessoal", account: "" },
        ],
      }),
      importCookies: async () => ({ ok: false, failure: "chrome-running" }),
      // Tests call this.
      onState(showState) {
        Object.assign(this, { showState });
        return () => {};
      },
      onAutomationState: nothing,
      onShortcut: nothing,
      setContext: () => {},
      setBounds: () => {},
      // Tests read this.
      setVisible(isVisible) {
        Object.assign(this, { isVisible });
      },
      ...more,
    },
  });
}

export const atWork = shows(cart, atWorkState);

export const inControl = shows(cart, { ...atWorkState, paused: true, activity: null });

export const refused = shows(
  { ...EMPTY_BROWSER_STATE, url: "http://intranet.example/pedidos", error: { code: "invalid-url" } },
  nobody,
);

export const empty = shows(EMPTY_BROWSER_STATE, nobody);

const others = Array.from({ length: MAX_BROWSER_TABS }, (_, index) => ({
  ...{ ...tab, id: `o${index}`, sessionId: "s2" },
  ...{ url: `https://entregas.example/tabela/${index}`, title: `Tabela ${index + 1}` },
}));

/** Agents of other sessions have opened as many pages as there can be. */
export const full = shows(
  EMPTY_BROWSER_STATE,
  { ...nobody, tabs: others },
  { automationControl: async ({ tabId }) => ({ ...nobody, tabs: others.filter(({ id }) => id !== tabId) }) },
);

/** On macOS, sign-ins can be imported. */
export const mac: Recording = { ...shows(cart, nobody), bootstrap: { platform: "darwin" } };
