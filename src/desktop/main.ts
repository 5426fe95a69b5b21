import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { createDesktopAnalytics } from "../host/analytics/desktop-analytics.ts";
import { type AnalyticsSink, NOOP_ANALYTICS } from "../host/analytics/events.ts";
import { leaveOutOpenFolders } from "../host/environment/folder-lists.ts";
import { loginPath } from "../host/environment/login-path.ts";
import { passOnSystemTrust } from "../host/http/system-trust.ts";
import { installSessionCredentials } from "../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../host/settings/desktop-settings.ts";
import { prepareFileLock } from "../host/state/file-lock.ts";
import { isTakenByOthers } from "../host/state/taken-by-others.ts";
import { binaryName, brand, productName } from "../shared/brand/brand-record.ts";
import { getLanguage, setLanguage } from "../shared/language/ui-language.ts";
import type { DesktopSettings } from "../shared/settings/settings.ts";
import type { Shell } from "../shell/contract.ts";
import { AlreadyRunning } from "../shell/engine/profile.ts";
import { startShell } from "../shell/shell.ts";
import { startFailureMessage } from "./start-failure.ts";

declare const __VERSION__: string;

const ANALYTICS_LIMIT_MS = 1000;

// Agents end a project's servers with "pkill node", which would end all of this too.
process.title = binaryName();

// `npm start` tells which practice services it started, and the gateway's address, which changes each time.
const { VORQ_PRACTICE: practice, VORQ_PRACTICE_GATEWAY: practiceGateway } = process.env;
if (practiceGateway) brand().gateway.url = practiceGateway;
// A workbench that is started from this one's terminal gets its own.
delete process.env.VORQ_PRACTICE_GATEWAY;

// Some people name the system's own zone by its file, from which neither Node.js nor the browser reads it: they would
// show all times in UTC.
if (/^:?\/etc\/localtime$/.test(process.env.TZ ?? "")) delete process.env.TZ;

passOnSystemTrust();
leaveOutOpenFolders();

// A rejected promise without a handler must not end the application with all running agents.
process.on("unhandledRejection", (reason) => console.error("[desktop] nobody saw to a failure:", reason));

installSessionCredentials();
if (process.argv.includes("--self-check")) {
  const { selfCheck } = await import("./self-check.ts");
  await selfCheck();
  process.exit();
}
// Started from an icon and not in a terminal. Connectors and commit hooks need the person's programs too.
const path = process.env.TERM || process.platform === "win32" ? undefined : loginPath(process.env);
let theme: DesktopSettings["theme"] = "system";
try {
  // The browser begins in this language and these colours, its own menus too.
  const settings = getDesktopSettings();
  setLanguage(settings.language);
  theme = settings.theme;
} catch {
  // The application tells of a file that can't be read as soon as it has a window.
}

const program = dirname(fileURLToPath(import.meta.url));
const resources = join(program, "..");

let analytics: AnalyticsSink = NOOP_ANALYTICS;
const isHeadless = process.env.VORQ_HEADLESS === "1";
let shell: Shell | undefined;

try {
  shell = await startShell({
    name: productName(),
    version: __VERSION__,
    packaged: process.env.VORQ_PACKAGED === "1",
    folders: { userData: userDataFolder(), resources, program },
    pageFolder: join(resources, "page"),
    icon: join(resources, "icon.png"),
    // They make the engine keep connector apps and previews off the network.
    features: ["ConnectionAllowlists", "OverrideConnectionAllowlistOriginTrial"],
    language: getLanguage,
    ...(theme !== "system" && { dark: theme === "dark" }),
    isTakenByOthers,
    headless: isHeadless,
    testing: process.env.VORQ_TESTING === "1",
  });
  prepareFileLock();
  analytics = createDesktopAnalytics(__VERSION__);
  // Most of the program, loaded while the browser starts.
  const { startDesktop } = await import("./app.ts");
  if (path) process.env.PATH = await path;
  await startDesktop({
    shell,
    bridgeScript: readFileSync(join(program, "page-bridge.js"), "utf8"),
    analytics,
    ...((practice === "gateway" || practice === "harness") && { practice }),
  });
} catch (error) {
  if (error instanceof AlreadyRunning) process.exit(0);
  console.error("[desktop] startup failed:", error);
  // A person who started the application from an icon doesn't see the log.
  const text = startFailureMessage(error);
  console.error(text);
  if (!isHeadless) {
    const { showMessage } = await import("../shell/system/file-pickers.ts");
    const standing = await shell?.started.then(() => shell).catch(() => undefined);
    await (standing ? showFailure(standing, text) : showMessage(productName(), text, process.env));
  }
  await analytics.shutdown(ANALYTICS_LIMIT_MS);
  process.exit(1);
}

async function showFailure(shell: Shell, text: string): Promise<void> {
  const bounds = { width: 640, height: 300 };
  const over = shell.windows()[0] ?? shell.openWindow({ url: "about:blank", bridge: "", bounds });
  // The window is ready once its page has loaded.
  await over.page.load("about:blank").catch(() => undefined);
  await shell.dialogs.message({ title: productName(), text, over });
}

/** Where the system keeps what belongs to one application and one user. */
function userDataFolder(): string {
  const { VORQ_USER_DATA, APPDATA, XDG_CONFIG_HOME } = process.env;
  if (VORQ_USER_DATA) return VORQ_USER_DATA;
  const { productFileName } = brand();
  if (process.platform === "darwin") return join(homedir(), "Library/Application Support", productFileName);
  if (process.platform === "win32")
    return join(APPDATA || join(homedir(), "AppData/Roaming"), productFileName);
  return join(XDG_CONFIG_HOME || join(homedir(), ".config"), productFileName);
}
