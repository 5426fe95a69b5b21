// Opens the workbench: sets up and builds what is missing, then runs the application in this process.
// Without a gateway or a harness of one's own, the practice ones serve, and the window says so.
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { build } from "./build.mjs";
import { root, setUp } from "./setup.mjs";

if (
  process.platform === "linux" &&
  !process.env.DISPLAY &&
  !process.env.WAYLAND_DISPLAY &&
  !process.env.VORQ_HEADLESS
) {
  console.error("The workbench needs a display, and there is none here. Try: xvfb-run -a npm start");
  process.exit(1);
}

setUp();
await build();

const brand = JSON.parse(readFileSync(join(root, "branding/gen/brand.json"), "utf8"));
const { hostname, port } = new URL(brand.gateway.url);
const ownHarness = process.env.VORQ_HARNESS_BIN || process.env.VORQ_OMP_BIN;
if (!ownHarness) process.env.VORQ_OMP_BIN = join(root, "dist/stand-ins/omp");

// A build for a real gateway, and settings that name one, are left alone.
const ownStore = process.env.VORQ_STORE_ROOT || join(homedir(), brand.stateDirName);
const practises = hostname === "127.0.0.1" && !hasOwnGateway(join(ownStore, "settings.json"));
if (practises) {
  // A folder of its own, so that a real gateway later starts clean.
  process.env.VORQ_STORE_ROOT ||= join(homedir(), `${brand.stateDirName}-practice`);
  seedSettings(process.env.VORQ_STORE_ROOT);
  startGateway();
}
if (practises || !ownHarness) process.env.VORQ_PRACTICE = practises ? "gateway" : "harness";

await import("../dist/desktop/main.js");

function hasOwnGateway(file) {
  if (!existsSync(file)) return false;
  try {
    return JSON.parse(readFileSync(file, "utf8")).baseUrl !== brand.gateway.url;
  } catch {
    // The application reports a file that can't be read.
    return true;
  }
}

function seedSettings(folder) {
  const file = join(folder, "settings.json");
  if (existsSync(file)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const settings = { baseUrl: brand.gateway.url, apiKey: "practice" };
  writeFileSync(file, `${JSON.stringify(settings, null, 2)}\n`, { mode: 0o600 });
}

/** Of two workbenches the first one's gateway serves both; the other's takes over when it ends. */
function startGateway() {
  const gateway = join(root, "dist/stand-ins/gateway.js");
  // The channel tells it when this process ends, however that happens.
  spawn(process.execPath, [gateway, "--port", port, "--wait"], {
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
}
