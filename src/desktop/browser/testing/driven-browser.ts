/*
 * Starts a headless shell over a temporary folder, opens one window in it and attaches the browser
 * subsystem, so tests can act on real pages. Raw arguments go through parseBrowserAction into the
 * subsystem, and the answer carries the page's elements and revision, from which targetOf builds
 * the target of the next action. An instance comes from start and owns its folder, so it must be
 * ended with close.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Subsystem } from "../../../host/bridge/subsystem.ts";
import { saveRegistry } from "../../../host/sessions/registry-store.ts";
import type { BrowserObservation } from "../../../host/tools/browser.ts";
import { parseBrowserAction } from "../../../host/tools/browser-action.ts";
import type { Shell, ShellWindow, TabView } from "../../../shell/contract.ts";
import { startShell } from "../../../shell/shell.ts";
import { browser } from "../browser.ts";
import type { ElementSummary } from "../page/read-page.ts";

const SESSION = "session-1";

/** What an agent is told about a page. */
export interface Told extends BrowserObservation {
  tabId: string;
  url: string;
  title: string;
  revision: number;
  text: string;
  elements: ElementSummary[];
}

/** The application's browser with a real engine, without the rest of the workbench. */
export class DrivenBrowser {
  readonly shell: Shell;
  readonly window: ShellWindow;
  readonly subsystem: Subsystem;
  readonly #folder: string;
  #newest: TabView | undefined;

  static async start(): Promise<DrivenBrowser> {
    const folder = mkdtempSync(join(tmpdir(), "browser-"));
    // The environment belongs to the whole process and close doesn't restore it, so a second start
    // in the same process redirects the store for both.
    process.env.VORQ_STORE_ROOT = join(folder, "store");
    const times = { createdAt: 1, updatedAt: 1 };
    // The session must exist under the same id that act, nameOf and siteOf pass along.
    saveRegistry({ [SESSION]: { cwd: folder, title: "Uma", ...times } });
    const shell = await startShell({
      name: "Browser",
      version: "1",
      packaged: false,
      folders: { userData: join(folder, "user"), resources: "", program: "" },
      pageFolder: "src/shell/demonstration",
      icon: "",
      language: () => "en",
      headless: true,
      // Does nothing, so the shell can't end the test's own process through it.
      endProcess: () => {},
    });
    await shell.started;
    return new DrivenBrowser(shell, folder);
  }

  private constructor(shell: Shell, folder: string) {
    this.shell = shell;
    this.#folder = folder;
    this.window = shell.openWindow({ url: shell.home, bridge: "", bounds: { width: 1300, height: 800 } });
    const addTab = this.window.addTab.bind(this.window);
    // Notes each tab added through this window. It is installed before the subsystem is made, so
    // the subsystem finds the wrapper and not the bare method. The bind above keeps the method's
    // receiver when it is called on its own.
    this.window.addTab = (partition) => {
      this.#newest = addTab(partition);
      return this.#newest;
    };
    this.subsystem = browser({ shell, mainWindow: () => this.window });
  }

  /** Carries out an action with an agent's arguments. */
  async act(args: Record<string, unknown>, signal = new AbortController().signal): Promise<Told> {
    const action = parseBrowserAction(args, SESSION);
    const answer = await this.subsystem.carriesOut?.browser?.execute(SESSION, action, signal);
    return answer as Told;
  }

  /** The name of an action's target, as shown for approval. */
  nameOf(args: Record<string, unknown>): Promise<string | undefined> | undefined {
    const { signal } = new AbortController();
    return this.subsystem.carriesOut?.browser?.nameOf(parseBrowserAction(args, SESSION), signal);
  }

  siteOf(args: Record<string, unknown>): Promise<string | undefined> | undefined {
    const { signal } = new AbortController();
    return this.subsystem.carriesOut?.browser?.siteOf(parseBrowserAction(args, SESSION), signal);
  }

  /**
   * The tab added last, whether or not it is still open. Throws before the first one.
   */
  get newestTab(): TabView {
    if (!this.#newest) throw new Error("No tab was opened.");
    return this.#newest;
  }

  /** Crashes the process of the newest tab's page. */
  async crash(): Promise<void> {
    const { page } = this.newestTab;
    const session = this.newestTab.debugger();
    await session.attach();
    // Listens before the command is sent, so that the event can't be missed.
    const gone = new Promise((resolve) => page.on("rendererGone", resolve));
    // Not awaited, because a crashed page may never answer. A rejection is expected here and must
    // not surface as unhandled.
    session.send("Page.crash").catch(() => {});
    await gone;
  }

  async close(): Promise<void> {
    // The subsystem goes while the shell still runs, and the folder goes last, since running
    // processes may hold files in it. The retries cover files that are released late.
    await this.subsystem.dispose?.();
    await this.shell.exit(0);
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The element with this name, as a target for the next action. */
export function targetOf({ elements, revision }: Told, name: string): Record<string, unknown> {
  // The name must match exactly, and the first of several equal names wins.
  const found = elements.find((element) => element.name === name);
  if (!found) throw new Error(`Nothing is called "${name}": ${elements.map((one) => one.name).join(", ")}`);
  return { ref: found.ref, revision, ...(found.frameId && { frameId: found.frameId }) };
}
