/*
 * Measures the agent's browser on local pages: what reading one costs, how soon a click lands, how
 * many clicks land at all and what open tabs hold in memory. Each figure goes through withPage,
 * which starts a browser and a site for that figure alone, opens one tab and hands both to the
 * measuring function. Whether and when a click landed is read from the page title that comes back
 * with the action, taken as a number.
 */
import { setTimeout as pause } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { DrivenBrowser, targetOf } from "../src/desktop/browser/testing/driven-browser.ts";
import { LIVE_PAGES, livePages } from "../src/desktop/browser/testing/live-pages.ts";
import { serveSite } from "../src/desktop/browser/testing/sites.ts";
import { type Figure, medianTime } from "./figure.ts";

const ROUNDS = 15;
const TABS = 10;
const CLICKS = 3;
/** What an agent needs at least between reading a page and clicking. */
const THINKING_MS = 700;

export const figures: Figure[] = [
  { name: "browser.observe", goal: "<=2", measure: () => withPage("large", observeCost) },
  { name: "browser.click-ms", goal: "<=150", measure: () => withPage("clock", clickTime) },
  { name: "browser.live", goal: ">=0.95", measure: () => withPage("shop", liveClicks) },
  { name: "browser.idle-mb", goal: "<=5", measure: () => withPage("large", tabCost) },
];

const row = `<div><a href="/x">Item</a><span>12,90</span><input value=1><button>Tirar</button></div>`;
/**
 * A row holds five elements, so 1000 rows make 5,000. The clock page puts the time of the
 * mousedown in its title, where clickTime picks it up.
 */
const pages = {
  ...livePages,
  large: `<title>Grande</title>${row.repeat(1000)}`,
  clock: `<title>Relógio</title><button onmousedown="document.title = Date.now()">Agora</button>`,
};

type Measure = (browser: DrivenBrowser, tabId: string, url: string) => Promise<number>;

async function withPage(name: string, measure: Measure): Promise<number> {
  const [browser, site] = await Promise.all([DrivenBrowser.start(), serveSite(pages)]);
  try {
    const url = `${site.origin}/${name}`;
    const { tabId } = await browser.act({ action: "open_tab", url });
    // Awaited here, since a plain return would run the finally block and close the browser while
    // the measure still needs it.
    return await measure(browser, tabId, url);
  } finally {
    site.close();
    await browser.close();
  }
}

/** Reading a page with 5,000 elements for the agent, against the engine's own account of it. */
async function observeCost(browser: DrivenBrowser, tabId: string): Promise<number> {
  const engine = browser.newestTab.debugger();
  await engine.attach();
  const whole = await medianTime(ROUNDS, () => engine.send("Accessibility.getFullAXTree"));
  return (await medianTime(ROUNDS, () => browser.act({ action: "read_page", tabId }))) / whole;
}

/** From the agent's call to the event in the page. */
async function clickTime(browser: DrivenBrowser, tabId: string): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const target = targetOf(await browser.act({ action: "read_page", tabId }), "Agora");
    const start = Date.now();
    const { title } = await browser.act({ action: "click", tabId, target });
    // Page and benchmark read the same machine's clock, so the difference is the delay: a title of
    // 1040 after a start at 1000 gives 40 ms. Reading the page comes before the start and is not
    // counted.
    times.push(Number(title) - start);
  }
  // Round 0 is dropped as a warm-up; of the 15 times left, index 7 is the median.
  return times.slice(1).sort((one, other) => one - other)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
}

/** The part of an agent's clicks that arrive on pages that never stand still. */
async function liveClicks(browser: DrivenBrowser, _tabId: string, url: string): Promise<number> {
  let arrived = 0;
  for (const [number, kind] of Object.keys(LIVE_PAGES).entries()) {
    // Only the origin of the given address matters: live-0 resolved against /shop becomes /live-0.
    const { tabId } = await browser.act({ action: "open_tab", url: new URL(`live-${number}`, url).href });
    for (let click = 1; click <= CLICKS; click++) {
      const seen = await browser.act({ action: "read_page", tabId });
      await pause(THINKING_MS);
      const target = targetOf(seen, "Comprar");
      // A click that is refused falls back to the earlier reading. Its title is not greater than
      // itself, so the click counts as missed and the run goes on.
      const after = await browser.act({ action: "click", tabId, target }).catch(() => seen);
      if (Number(after.title) > Number(seen.title)) arrived++;
      else console.log(`A click did not arrive: ${kind}`);
    }
    await browser.act({ action: "close_tab", tabId });
  }
  return arrived / (CLICKS * Object.keys(LIVE_PAGES).length);
}

/** The memory that the host's process holds for its open tabs, each read once by an agent. */
async function tabCost(browser: DrivenBrowser, _tabId: string, url: string): Promise<number> {
  setFlagsFromString("--expose-gc");
  // V8 adds gc only to contexts created after the flag is set, so it has to come from a new one.
  const collect = runInNewContext("gc") as () => void;
  const held = () => {
    collect();
    return process.memoryUsage().heapUsed;
  };
  // One tab is already open by now, which keeps the costs of a first tab out of the difference.
  // The result is for all ten further tabs together: 4 means 0.4 MB a tab.
  const before = held();
  for (let tab = 0; tab < TABS; tab++) await browser.act({ action: "open_tab", url });
  return (held() - before) / 1_000_000;
}
