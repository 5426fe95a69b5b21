import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { createDesktopAnalytics } from "../host/analytics/desktop-analytics.ts";
import { type AnalyticsSink, NOOP_ANALYTICS } from "../host/analytics/events.ts";
import { installSessionCredentials } from "../host/settings/desktop-credentials.ts";
import { prepareFileLock } from "../host/state/file-lock.ts";
import { brand, productName } from "../shared/brand/brand-record.ts";
import { getLanguage } from "../shared/language/ui-language.ts";
import { startShell } from "../shell/shell.ts";
import { startDesktop } from "./app.ts";

declare const __VERSION__: string;

const ANALYTICS_LIMIT_MS = 1000;

installSessionCredentials();

const program = dirname(fileURLToPath(import.meta.url));
const resources = join(program, "..");

let analytics: AnalyticsSink = NOOP_ANALYTICS;
try {
  analytics = createDesktopAnalytics(__VERSION__);
  const starting = startShell({
    name: productName(),
    version: __VERSION__,
    packaged: process.env.VORQ_PACKAGED === "1",
    folders: { userData: userDataFolder(), resources, program },
    pageFolder: join(resources, "page"),
    icon: join(resources, "icon.png"),
    // They make the engine keep connector apps and previews off the network.
    features: ["ConnectionAllowlists", "OverrideConnectionAllowlistOriginTrial"],
    language: getLanguage,
    headless: process.env.VORQ_HEADLESS === "1",
    testing: process.env.VORQ_TESTING === "1",
  });
  // The browser takes its time.
  prepareFileLock();
  const shell = await starting;
  // `npm start` tells what it stood in for.
  const { VORQ_PRACTICE: practice } = process.env;
  startDesktop({
    shell,
    bridgeScript: readFileSync(join(program, "page-bridge.js"), "utf8"),
    analytics,
    ...((practice === "gateway" || practice === "harness") && { practice }),
  });
} catch (error) {
  console.error("[desktop] startup failed:", error);
  await analytics.shutdown(ANALYTICS_LIMIT_MS);
  process.exit(1);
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
