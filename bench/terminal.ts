import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import type { Page } from "playwright-core";
import { RunningWorkbench } from "../src/desktop/testing/running-workbench.ts";
import type { Figure } from "./figure.ts";

const MEGABYTES = 8;
const ROUNDS = 5;
const KEYS = 41;

export const figures: Figure[] = [
  { name: "terminal.rate", goal: ">=0.4", measure: () => withTerminal(drawnAgainstMemory) },
  { name: "terminal.key-ms", goal: "<=20", measure: () => withTerminal(keyBesidePrinter) },
];

async function withTerminal(measure: (workbench: RunningWorkbench) => Promise<number>): Promise<number> {
  const workbench = await RunningWorkbench.start({ environment: { SHELL: "/bin/sh", PS1: "$ " } });
  try {
    await workbench.begin("oi");
    await workbench.read("Modelo de prática");
    await workbench.page.keyboard.press("Control+`");
    await shows(workbench.page, "$");
    return await measure(workbench);
  } finally {
    await workbench.close();
  }
}

/** How fast a program's output gets drawn, against the terminal library fed from the page's own memory. */
async function drawnAgainstMemory({ page, project }: RunningWorkbench): Promise<number> {
  const line =
    "\u001b[32m✓\u001b[0m src/carrinho/total.test.ts > soma os itens e o frete \u001b[2m12 ms\u001b[0m\n";
  const output = line.repeat((MEGABYTES * 1_000_000) / line.length);
  writeFileSync(join(project, "saida.txt"), output);
  const feed = await feedFromMemory(page, output);
  const ratios: number[] = [];
  // In turns, so that both meet the same machine. The first round does not count.
  for (let round = 100; round <= 100 + ROUNDS; round++) {
    const memory = await timeOf(feed);
    await page.locator(".screen-place textarea").focus();
    await page.keyboard.type(`clear; cat saida.txt; echo fim$((${round}+100))`);
    const program = await timeOf(async () => {
      await page.keyboard.press("Enter");
      // Looks at every frame, where a locator looks every half second.
      await page.evaluate(`new Promise((done) => {
        const rows = document.querySelector(".xterm-rows");
        const look = () => rows.textContent.includes("fim${round + 100}") ? done() : requestAnimationFrame(look);
        look();
      })`);
    });
    ratios.push(memory / program);
  }
  return median(ratios.slice(1));
}

async function timeOf(run: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await run();
  return performance.now() - begun;
}

const median = (values: number[]) =>
  values.sort((one, other) => one - other)[Math.floor(values.length / 2)] ?? Number.NaN;

async function feedFromMemory(page: Page, output: string): Promise<() => Promise<unknown>> {
  const { outputFiles } = await build({
    stdin: { contents: 'export { Terminal } from "@xterm/xterm";', resolveDir: "." },
    ...{ bundle: true, write: false, minify: true, format: "iife", globalName: "library" },
  });
  await page.evaluate(`globalThis.library = (() => { ${outputFiles[0]?.text} return library; })();`);
  await page.evaluate((text) => {
    // As a pseudo-terminal ends its lines.
    Object.assign(globalThis, { output: text.replaceAll("\n", "\r\n") });
  }, output);
  return () =>
    page.evaluate(`new Promise((done) => {
      const place = document.querySelector(".screen-place");
      const element = document.createElement("div");
      place.prepend(element);
      const terminal = new library.Terminal({ fontSize: 12, cols: 64, rows: 46, scrollback: 5000 });
      terminal.open(element);
      const piece = 65536;
      let start = 0;
      const next = () => {
        if (start >= output.length) { terminal.dispose(); element.remove(); done(); return; }
        terminal.write(output.slice(start, start += piece), next);
      };
      next();
    })`);
}

/** From a key press to the frame that shows its echo, while a terminal out of sight prints for ever. */
async function keyBesidePrinter({ page }: RunningWorkbench): Promise<number> {
  await page.keyboard.type("yes src/carrinho/total.test.ts soma os itens e o frete");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Novo terminal" }).click();
  await shows(page, /^\$\s*$/);
  await page.evaluate(WATCH_ECHOES);
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press("a");
    await page.waitForTimeout(60);
  }
  const times = await page.evaluate<number[]>("echoes");
  return median(times);
}

const WATCH_ECHOES = `{
  const rows = document.querySelector(".xterm-rows");
  let pressed = 0;
  let shown = rows.textContent.trim().length;
  globalThis.echoes = [];
  addEventListener("keydown", ({ timeStamp }) => { pressed = timeStamp; }, true);
  new MutationObserver(() => {
    const length = rows.textContent.trim().length;
    if (length > shown) echoes.push(performance.now() - pressed);
    shown = length;
  }).observe(rows, { childList: true, subtree: true, characterData: true });
}`;

async function shows(page: Page, text: string | RegExp): Promise<void> {
  await page.locator(".xterm-rows").filter({ hasText: text }).waitFor({ timeout: 60_000 });
}
