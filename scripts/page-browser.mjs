// Shows the workbench page in a browser, on a recording in place of the host.
import { createHash, randomUUID } from "node:crypto";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";
import { pageOptions, workbenchPage } from "./page-build.mjs";
import { BROWSERS, findProgram, root } from "./setup.mjs";

/** Where the shell layer shows the page too: a name that never leaves this computer. */
const HOST = "workbench.localhost";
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

/** Where each browser finds the page. */
const addresses = new WeakMap();
/** What puts the present recording into each page, and takes it away again. */
const recorders = new WeakMap();

/**
 * Shows the page built in `folder`. `recording` names the area's folder and what its recording.ts exports, as in
 * "code/running". The document, its content policy and its storage are the product's own. A page that is open already
 * begins anew, which costs the browser far less than another one.
 */
export async function openPage(browser, folder, recording, view = {}) {
  const { width = 1360, height = 900, dark = false, language = "pt-BR" } = view;
  if (!addresses.has(browser)) addresses.set(browser, await servePage(browser, folder));
  const page = browser.contexts()[0]?.pages()[0] ?? (await browser.newPage());
  page.setDefaultTimeout(PAGE_LIMIT_MS);
  await recorders.get(page)?.dispose();
  recorders.set(page, await page.addInitScript(await recordedBridge(recording, { dark, language })));
  await page.setViewportSize({ width, height });
  // The pointer leaves the page.
  await page.mouse.move(-1, -1);
  await page.goto(addresses.get(browser));
  return page;
}

/** Serves the built files until the browser closes, and answers their address. */
async function servePage(browser, folder) {
  const server = createServer(async ({ url, headers }, reply) => {
    // Browsers ask for it unasked, and would report an error if there is none.
    if (url === "/favicon.ico") return reply.writeHead(204).end();
    const file = join(folder, new URL(url, `http://${HOST}`).pathname.slice(1) || "index.html");
    const body = await readFile(file).catch(() => null);
    if (body === null) return reply.writeHead(404).end();
    // The browser goes on using the compiled code of an unchanged script.
    const etag = `"${createHash("sha256").update(body).digest("hex")}"`;
    if (headers["if-none-match"] === etag) return reply.writeHead(304).end();
    const type = TYPES[file.split(".").at(-1)] ?? "text/plain";
    return reply.writeHead(200, { "content-type": type, "cache-control": "no-cache", etag }).end(body);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  browser.once("disconnected", () => {
    server.close();
    server.closeAllConnections();
  });
  return `http://${HOST}:${server.address().port}/`;
}

/** The script that puts `vorq` into the page before the page's own scripts run. */
async function recordedBridge(recording, { dark, language }) {
  const { build } = await import("esbuild");
  const id = randomUUID();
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
        if (localStorage.recording !== "${id}") {
          localStorage.clear();
          sessionStorage.clear();
          localStorage.recording = "${id}";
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
