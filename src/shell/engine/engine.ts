import { spawn } from "node:child_process";
import { delimiter, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { inUtf8 } from "../system/programs.ts";
import { PATIENCE, within } from "../waiting.ts";
import { type BrowserProcess, startBrowser } from "./browser-process.ts";
import type { Connection, Session } from "./connection.ts";
import {
  BLANK_PATH,
  FRAME_HOST,
  FRAME_INSTALL_ADDRESS,
  FRAME_MANIFEST_ID,
  FRAME_ORIGIN,
  HOME,
  PAGE_HOST,
} from "./frame-app.ts";
import { layMenuPrograms, menuPrograms, writePreferences } from "./profile.ts";
import { Targets } from "./targets.ts";

interface EngineOptions {
  program: string;
  environment: NodeJS.ProcessEnv;
  profile: string;
  /** Port of the layer's own server. */
  port: number;
  features: string[];
  /** The languages that pages are told, the preferred one first: "pt-BR", "en". */
  languages: string[];
  /** Dictionary of the spell-checker. */
  spelling: string | null;
  headless: boolean;
  testing: boolean;
  /** Windows contain the page itself, for browsers that don't support frame pages. */
  plain: boolean;
}

/** A window of the browser. It contains the frame page, or the page itself if frame pages aren't supported. */
export interface WindowTarget {
  targetId: string;
  session: Session;
}

/** The browser runs, but doesn't support frame pages. */
export class NoFramePages extends Error {}

/** A running browser. */
export interface Engine {
  readonly plain: boolean;
  /** Address of the workbench's document. */
  readonly home: string;
  readonly connection: Connection;
  readonly browser: Session;
  readonly targets: Targets;
  /** Fails when a step takes longer than `limit` milliseconds. */
  openWindow(limit: number): Promise<WindowTarget>;
  readonly ended: Promise<string>;
  wasStopped(): boolean;
  close(): Promise<void>;
  kill(): void;
}

/** Starts the browser without a window. */
export async function startEngine(options: EngineOptions): Promise<Engine> {
  writePreferences(options.profile, {
    browser: { enable_spellchecking: options.spelling !== null },
    spellcheck: { dictionaries: options.spelling ? [options.spelling] : [] },
    translate: { enabled: false },
    // The print dialog would cover the window, even for a page that isn't visible.
    printing: { enabled: false, print_preview_disabled: true },
    intl: { accept_languages: options.languages.join(","), selected_languages: options.languages.join(",") },
  });
  if (process.platform === "linux") layMenuPrograms(options.profile);
  const child = startBrowser(options.program, switches(options), surroundings(options));
  try {
    return await prepare(child, options);
  } catch (error) {
    child.kill();
    const words = await child.ended;
    if (words) (error as Error).message += `\n${words}`;
    throw error;
  }
}

async function prepare(child: BrowserProcess, options: EngineOptions): Promise<Engine> {
  const { connection } = child;
  const { browser } = connection;
  const targets = new Targets(browser);
  const discovering = browser.send("Target.setDiscoverTargets", { discover: true });
  const { plain } = options;
  if (plain) refuseNewWindows(browser);
  refuseBrowserPages(browser);
  const plainOrigin = `http://${PAGE_HOST}:${options.port}`;
  const origin = plain ? plainOrigin : FRAME_ORIGIN;
  // Without the permission "window-management" the window gets the browser's own title bar.
  const granted = ["window-management", "clipboard-write", "notifications", "microphone"].map((name) =>
    browser.send("Browser.setPermission", { permission: { name }, setting: "granted", origin }),
  );
  const failing = child.ended.then(() => Promise.reject(new Error("The browser ended.")));
  const ready = Promise.race([Promise.all([discovering, ...granted]), failing]);
  await within(ready, PATIENCE, "The start of the browser");

  const taken = new Set<string>();
  let isOpening = false;
  const isNew = ({ targetId, type, url }: Protocol.Target.TargetInfo) =>
    url.startsWith(origin) && type !== "tab" && !taken.has(targetId);
  /** A window that took too long may still appear, when another one was opened in its place. */
  const refuseLate = (target: Protocol.Target.TargetInfo) => {
    if (isOpening || target.type !== "page" || !isNew(target)) return;
    browser.tell("Target.closeTarget", { targetId: target.targetId });
  };
  browser.on("Target.targetCreated", ({ targetInfo }) => refuseLate(targetInfo));
  browser.on("Target.targetInfoChanged", ({ targetInfo }) => refuseLate(targetInfo));
  const open = async (limit: number) => {
    isOpening = true;
    try {
      if (plain) await launchPlain(browser, `${plainOrigin}${BLANK_PATH}`, options);
      else await launch(browser, limit);
      const { targetId } = await targets.find(isNew, limit, "Opening a window");
      const session = await within(connection.attach(targetId), limit, "Opening a window");
      taken.add(targetId);
      return { targetId, session };
    } finally {
      isOpening = false;
      targets.all().forEach(refuseLate);
    }
  };
  // Windows are opened one by one, since the new windows of two launches could not be told apart.
  let last: Promise<unknown> = Promise.resolve();
  return {
    plain,
    home: plain ? `${plainOrigin}/index.html` : HOME,
    connection,
    browser,
    targets,
    openWindow(limit) {
      const next = last.then(() => open(limit));
      last = next.catch(() => {});
      return next;
    },
    ended: child.ended,
    wasStopped: child.wasStopped,
    close: child.close,
    kill: child.kill,
  };
}

/** Closes windows that a page opens. Only views refuse them by themselves. */
function refuseNewWindows(browser: Session): void {
  browser.on("Target.targetCreated", ({ targetInfo: { openerId, targetId } }) => {
    if (openerId) browser.tell("Target.closeTarget", { targetId });
  });
}

/**
 * Closes the browser's own pages. Its spelling menu opens its settings in a window with an address bar, on the
 * application's profile.
 */
function refuseBrowserPages(browser: Session): void {
  for (const event of ["Target.targetCreated", "Target.targetInfoChanged"] as const) {
    browser.on(event, ({ targetInfo: { targetId, type, url } }) => {
      if (type === "page" && /^(?:chrome|edge):/.test(url)) browser.tell("Target.closeTarget", { targetId });
    });
  }
}

async function launch(browser: Session, limit: number): Promise<void> {
  const start = () =>
    within(browser.send("PWA.launch", { manifestId: FRAME_MANIFEST_ID }), limit, "Opening a window");
  try {
    await start();
  } catch (error) {
    if (isUnknown(error)) throw new NoFramePages();
    if (!String(error).includes("Failed to launch")) throw error;
    const install = browser
      .send("PWA.install", { manifestId: FRAME_MANIFEST_ID, installUrlOrBundleUrl: FRAME_INSTALL_ADDRESS })
      .catch((refusal) => {
        throw String(refusal).includes("IWAs are not enabled") ? new NoFramePages() : refusal;
      });
    await within(install, PATIENCE, "Preparing the browser");
    await start();
  }
}

const isUnknown = (error: unknown) => /wasn't found|not supported/.test(String(error));

/** Starting the browser again on the same profile opens a window in the running one, and the second process ends. */
async function launchPlain(browser: Session, url: string, options: EngineOptions): Promise<void> {
  if (options.headless) {
    await browser.send("Target.createTarget", { url, newWindow: true });
    return;
  }
  const words = [`--user-data-dir=${options.profile}`, `--app=${url}`, ...sandbox()];
  spawn(options.program, words, { env: surroundings(options), stdio: "ignore" }).on("error", () => {});
}

const UNWANTED = [
  // Profiles people by their browsing, and uses much processor time half a minute after each start.
  "SegmentationPlatform",
  // The browser crashes when a page in a view asks for an identity document.
  "WebIdentityDigitalCredentials",
  "WebIdentityDigitalCredentialsCreation",
  // A page that looks for television screens covers the window with the browser's own list, which takes the keyboard.
  "MediaRouter",
];
/** The browser would keep a process ready for the next site, which a test pays at each start and seldom needs. */
const UNWANTED_IN_TESTS = ["SpareRendererForSitePerProcess"];
/** The network gets no process of its own, which takes a sixth of each start. */
const WANTED_IN_TESTS = ["NetworkServiceInProcess2"];
const SWITCHES_IN_TESTS = [
  "--remote-debugging-port=0",
  // Tests get a simulated microphone, and must not record from a real one.
  "--use-fake-device-for-media-stream",
  // What draws gets no process of its own either, nor one that would only start it.
  ...["--in-process-gpu", "--no-unsandboxed-zygote"],
];

function switches(options: EngineOptions): string[] {
  const features = [
    ...["IsolatedWebApps", "IsolatedWebAppDevMode", ...options.features],
    // Lets pages forbid their frames to take the keyboard by themselves.
    "BlockingFocusWithoutUserActivation",
    ...(options.testing ? WANTED_IN_TESTS : []),
  ];
  const unwanted = options.testing ? [...UNWANTED, ...UNWANTED_IN_TESTS] : UNWANTED;
  const hosts = [FRAME_HOST, PAGE_HOST].map((host) => `MAP ${host}:80 127.0.0.1:${options.port}`);
  return [
    `--user-data-dir=${options.profile}`,
    "--no-startup-window",
    "--no-first-run",
    "--no-default-browser-check",
    "--hide-crash-restore-bubble",
    "--disable-backgrounding-occluded-windows",
    // The browser would soon try an address again that can't be reached, which ends the message about its failure.
    "--disable-auto-reload",
    // In a window without a frame page, this switch would show a warning.
    ...(options.plain ? [] : [`--host-resolver-rules=${hosts.join(",")}`]),
    `--enable-features=${features.join(",")}`,
    `--disable-features=${unwanted.join(",")}`,
    `--lang=${options.languages[0] ?? "en"}`,
    ...sandbox(),
    ...(options.headless ? ["--headless=new"] : waylandOnly(options.environment)),
    ...(options.testing ? SWITCHES_IN_TESTS : []),
  ];
}

/** The browser doesn't start as root with its sandbox. */
const sandbox = () => (process.getuid?.() === 0 ? ["--no-sandbox"] : []);

/** Without this the browser looks for an X11 display, unless the session's type is set. */
const waylandOnly = ({ DISPLAY, WAYLAND_DISPLAY }: NodeJS.ProcessEnv) =>
  process.platform === "linux" && !DISPLAY && WAYLAND_DISPLAY ? ["--ozone-platform=wayland"] : [];

function surroundings({ environment, profile, languages }: EngineOptions): NodeJS.ProcessEnv {
  return {
    ...inUtf8(environment),
    ...(process.platform === "linux" && {
      PATH: [menuPrograms(profile), environment.PATH].filter(Boolean).join(delimiter),
    }),
    // Keeps the browser from adding a menu entry to the system, which would start the frame page without its host.
    XDG_DATA_HOME: join(profile, "data"),
    BREAKPAD_DUMP_LOCATION: join(profile, "crashes"),
    LANGUAGE: (languages[0] ?? "en").replace("-", "_"),
  };
}
