import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, type ConnectOverCDPTransport, chromium, type Page } from "playwright-core";
import { WebSocket } from "ws";
import { PAGE_LIMIT_MS } from "../../scripts/page-browser.mjs";
import { PAGE_HOST } from "./engine/frame-app.ts";
import { pause } from "./waiting.ts";

const START_LIMIT = 120_000;
const LOOK_EVERY = 50;
const ANSWER_LIMIT = 300;

export interface DrivenPage {
  page: Page;
  /** Disconnects from the page; the application keeps running. */
  close(): Promise<void>;
}

/**
 * Controls a workbench page of an application that runs with `testing`: the one whose address ends with `ending`,
 * such as "#menubar". Waits until that page exists. While it is controlled, the page must not open windows by a
 * script or a link, since it would hang for good.
 */
export async function driveWorkbench(userData: string, ending = ""): Promise<DrivenPage> {
  const isIt = ({ url }: { url: string }) =>
    new RegExp(`^http://${PAGE_HOST}(:\\d+)?/index.html`).test(url) && url.endsWith(ending);
  return until("The workbench page", async () => {
    const address = debuggingAddress(join(userData, "engine"));
    // Wait for the page before connecting: a connection isn't told of views that open later, and each connection
    // costs the browser time.
    if (!address || !(await viewsAt(address)).some(isIt)) return undefined;
    // The browser of an earlier run may be ending right now.
    const browser = await connect(address).catch(() => undefined);
    if (!browser) return undefined;
    const pages = browser.contexts().flatMap((context) => context.pages());
    const page = pages.find((one) => isIt({ url: one.url() }));
    if (page && (await hasLoaded(page))) {
      page.setDefaultTimeout(PAGE_LIMIT_MS);
      return { page, close: () => browser.close() };
    }
    await browser.close();
    return undefined;
  });
}

/** The views that can be debugged. The address may be left from an earlier run, whose browser is gone. */
async function viewsAt(address: string): Promise<{ url: string }[]> {
  const response = await fetch(`http://${new URL(address).host}/json/list`).catch(() => undefined);
  return response ? ((await response.json()) as { url: string }[]) : [];
}

/**
 * If the connection is made while the page loads, the page may never answer on it. The caller then connects again.
 */
function hasLoaded(page: Page): Promise<unknown> {
  const answer = page.evaluate("document.readyState === 'complete'").catch(() => false);
  return Promise.race([answer, pause(ANSWER_LIMIT)]);
}

async function connect(address: string): Promise<Browser> {
  const socket = new WebSocket(address, { perMessageDeflate: false, maxPayload: 256 * 1024 * 1024 });
  await new Promise((resolve, reject) => socket.once("open", resolve).once("error", reject));
  return chromium.connectOverCDP(viewsAsPages(socket), { noDefaults: true });
}

/** Presents views as pages, since the test library only knows pages. */
function viewsAsPages(socket: WebSocket): ConnectOverCDPTransport {
  const transport: ConnectOverCDPTransport = {
    send: (message) => socket.send(JSON.stringify(message)),
    close: () => socket.close(),
  };
  socket.on("message", (data) => {
    const message = JSON.parse(String(data)) as {
      method?: string;
      params?: { targetInfo?: { type: string } };
    };
    const target = message.method === "Target.attachedToTarget" ? message.params?.targetInfo : undefined;
    if (target?.type === "webview") target.type = "page";
    // These are the page's synchronous requests. The test library would dismiss them before the host has answered.
    if (message.method === "Page.javascriptDialogOpening") return;
    transport.onmessage?.(message);
  });
  socket.on("close", () => transport.onclose?.());
  return transport;
}

function debuggingAddress(profiles: string): string | undefined {
  const slots = existsSync(profiles) ? readdirSync(profiles) : [];
  for (const slot of slots) {
    try {
      const [port, path] = readFileSync(join(profiles, slot, "DevToolsActivePort"), "utf8")
        .trim()
        .split("\n");
      if (path) return `ws://127.0.0.1:${port}${path}`;
    } catch {
      // This isn't a profile, or its browser hasn't opened the port yet.
    }
  }
  return undefined;
}

async function until<T>(what: string, find: () => Promise<T | undefined>): Promise<T> {
  for (const end = Date.now() + START_LIMIT; Date.now() < end; await pause(LOOK_EVERY)) {
    const found = await find();
    if (found !== undefined) return found;
  }
  throw new Error(`${what} did not appear.`);
}
