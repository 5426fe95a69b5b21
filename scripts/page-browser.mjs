// Shows the workbench page in a browser, on a recording in place of the host.
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { pageOptions, workbenchPage } from "./page-build.mjs";
import { BROWSERS, findProgram, root } from "./setup.mjs";

/** Where the shell layer shows the page too: a name that never leaves this computer. */
const ADDRESS = "http://workbench.localhost/";
const TYPES = { html: "text/html", js: "text/javascript", css: "text/css" };

/** How long a test waits for one thing on a page: on a busy machine much takes ten times as long. */
export const PAGE_LIMIT_MS = 60_000;

/** What `npm run build` makes, which runs before the tests. */
export const BUILT_PAGE = join(root, "dist/page");

export async function buildPage(folder) {
  const { build } = await import("esbuild");
  await build(workbenchPage(folder));
}

export async function startBrowser({ headless = true } = {}) {
  const { chromium } = await import("playwright-core");
  return chromium.launch({
    executablePath: process.env.VORQ_BROWSER_BIN || findProgram(BROWSERS),
    headless,
    args: [
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      "--no-first-run",
      "--disable-background-networking",
      "--disable-component-update",
    ],
  });
}

/** What puts the present recording into a page, and takes it away again. */
const recorders = new WeakMap();

/**
 * Shows the page built in `folder`. `recording` names the area's folder and what its recording.ts exports, as in
 * "code/running". The document, its content policy and its storage are the product's own. A page that is open already
 * begins anew, which costs the browser far less than another one.
 */
export async function openPage(browser, folder, recording, view = {}) {
  const { width = 1360, height = 900, dark = false, language = "pt-BR" } = view;
  const page = browser.contexts()[0]?.pages()[0] ?? (await emptyPage(browser, folder));
  await recorders.get(page)?.dispose();
  recorders.set(page, await page.addInitScript(await recordedBridge(recording, { dark, language })));
  await page.setViewportSize({ width, height });
  // The pointer leaves the page.
  await page.mouse.move(-1, -1);
  await page.goto(ADDRESS);
  return page;
}

async function emptyPage(browser, folder) {
  const context = await browser.newContext();
  context.setDefaultTimeout(PAGE_LIMIT_MS);
  await context.route(`${ADDRESS}**`, async (route) => {
    const name = new URL(route.request().url()).pathname.slice(1) || "index.html";
    const body = await readFile(join(folder, name)).catch(() => null);
    if (body === null) await route.fulfill({ status: 404, body: "" });
    else await route.fulfill({ body, contentType: TYPES[name.split(".").at(-1)] ?? "text/plain" });
  });
  return context.newPage();
}

/** The script that puts `vorq` into the page before the page's own scripts run. */
async function recordedBridge(recording, { dark, language }) {
  const { build } = await import("esbuild");
  const opened = randomUUID();
  const [area, name] = [recording.slice(0, recording.lastIndexOf("/")), recording.split("/").at(-1)];
  const { outputFiles } = await build({
    ...pageOptions(),
    stdin: {
      resolveDir: join(root, "src/page"),
      loader: "ts",
      contents: `
        import { ${name} as recording } from "./areas/${area}/recording.ts";
        import { playRecording } from "./host/play-recording.ts";
        // A reload finds again what the page has kept, another recording finds nothing.
        if (localStorage.opened !== "${opened}") {
          localStorage.clear();
          sessionStorage.clear();
          localStorage.opened = "${opened}";
        }
        const texts = Object.entries(recording.kept ?? {}).map(([name, value]) => [name, JSON.stringify(value)]);
        const kept = { ...JSON.parse(localStorage.kept ?? "{}"), ...Object.fromEntries(texts) };
        globalThis.vorq = playRecording({
          ...recording,
          answers: {
            "app/window/keep": ({ name, value }) => {
              if (value === null) delete kept[name];
              else kept[name] = value;
              localStorage.kept = JSON.stringify(kept);
              return {};
            },
            ...recording.answers,
          },
          bootstrap: { systemDark: ${dark}, kept, ...recording.bootstrap },
          settings: { language: ${JSON.stringify(language)}, ...recording.settings },
        });
      `,
    },
    write: false,
  });
  return outputFiles[0].text;
}
