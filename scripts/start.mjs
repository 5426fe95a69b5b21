// Opens the workbench: sets up and builds what is missing, then runs the application in this process.
// Without a gateway or a harness of one's own, the practice ones serve, and the window says so.
// The "|| exit" in package.json keeps a shell between npm and this process. Without it, npm would pass on the signal
// with which agents end a project's server: pkill -f "npm start".
import { spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";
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

await setUp();
await build();

const brand = JSON.parse(readFileSync(join(root, "branding/gen/brand.json"), "utf8"));
const { hostname, pathname } = new URL(brand.gateway.url);
const ownHarness = process.env.VORQ_HARNESS_BIN || process.env.VORQ_OMP_BIN;
process.env.VORQ_OMP_BIN ||= ownHarness || join(root, "dist/stand-ins/omp");

// A build for a real gateway, and settings that name one, are left alone.
const isPracticeBuild = hostname === "127.0.0.1";
const usualStore = join(homedir(), brand.stateDirName);
let store = process.env.VORQ_STORE_ROOT || usualStore;
if (isPracticeBuild && store === usualStore && !hasOwnGateway(store)) {
  // A folder of its own, so that a real gateway later starts clean.
  store = process.env.VORQ_STORE_ROOT = `${usualStore}-practice`;
}
// A gateway that the person has entered while practising stays, and is used from then on.
const practises = isPracticeBuild && !hasOwnGateway(store);
if (practises) {
  seedSettings(store);
  // `npm run stand-ins` has one that can be followed.
  process.env.VORQ_PRACTICE_GATEWAY ||= await startGateway();
}
if (practises || !ownHarness) process.env.VORQ_PRACTICE = practises ? "gateway" : "harness";

leaveNpm();
await import("../dist/desktop/main.js");

/**
 * Removes what npm gives its scripts: agents and terminals would find this folder's programs before the person's, and
 * this folder's npm settings would go before those of the opened project.
 */
function leaveNpm() {
  if (process.env.npm_command) {
    // For make and others these mean the person's own choice, but npm always sets them.
    for (const name of ["NODE", "COLOR"]) delete process.env[name];
    // For those who have chosen no editor, npm chooses this one, in which git would then ask for the text of a commit.
    if (process.env.EDITOR === "vi") delete process.env.EDITOR;
  }
  for (const name of Object.keys(process.env)) {
    // The person's own variables are usually in capitals.
    if (name.startsWith("npm_") || name === "INIT_CWD") delete process.env[name];
  }
  const folders = (process.env.PATH ?? "").split(delimiter);
  const last = folders.findLastIndex((folder) => folder.endsWith("node-gyp-bin"));
  const rest = folders.slice(last + 1);
  // With nodenv, asdf or mise, `node` in this folder chooses each project's version. They put the version chosen for
  // this program before it; both lie in the same folder of theirs.
  const hasNode = (folder) => existsSync(join(folder, "node"));
  const choosing = rest.findIndex((folder) => basename(folder) === "shims" && hasNode(folder));
  const isChosen = (folder, index) =>
    index < choosing && folder.startsWith(join(rest[choosing], "../")) && hasNode(folder);
  process.env.PATH = rest.filter((folder, index) => !isChosen(folder, index)).join(delimiter);
  if (choosing >= 0) delete process.env.NODENV_VERSION;
}

function hasOwnGateway(folder) {
  const file = join(folder, "settings.json");
  if (!existsSync(file)) return false;
  try {
    const { baseUrl } = JSON.parse(readFileSync(file, "utf8"));
    return Boolean(baseUrl) && baseUrl !== brand.gateway.url;
  } catch {
    // The application reports a file that can't be read.
    return true;
  }
}

/**
 * The settings name no address: the practice gateway has another one each time. Its key is there also when the person
 * has tried another gateway, which removes the key, and come back.
 */
function seedSettings(folder) {
  const file = join(folder, "settings.json");
  try {
    const { baseUrl, ...settings } = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
    const hasAccount = Boolean(settings.apiKey || settings.sessionCookieHeader);
    if (hasAccount && baseUrl === undefined) return;
    if (!hasAccount) settings.apiKey = "practice";
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(`${file}.new`, `${JSON.stringify(settings, null, 2)}\n`, { mode: 0o600 });
    renameSync(`${file}.new`, file);
  } catch {
    // The application reports a file or folder that it can't use.
  }
}

/**
 * Starts a practice gateway for this workbench alone and answers its address. This process opens the port and hands
 * it over, so no other program can take it in between.
 */
async function startGateway() {
  const server = await openPort();
  const child = spawn(process.execPath, [join(root, "dist/stand-ins/gateway.js"), "--handed-over"], {
    stdio: ["ignore", "ignore", "inherit", "ipc"],
  });
  const { port } = server.address();
  child.send("port", server, () => server.close());
  // The channel tells it when this process ends, however that happens; the application ends when its window does.
  child.unref();
  child.channel?.unref();
  return `http://127.0.0.1:${port}${pathname}`;
}

/** A port below those that the system gives out and those of the file locks. */
async function openPort() {
  for (;;) {
    const server = createServer().listen(randomInt(20_000, 32_768), "127.0.0.1");
    try {
      await once(server, "listening");
      return server;
    } catch {
      // The port is taken.
    }
  }
}
