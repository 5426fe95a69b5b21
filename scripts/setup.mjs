// Brings a fresh machine to where the workbench can be built: packages, system programs, the brand record.
// It runs before any package is there, so it uses Node's own modules only, and does nothing when all is in place.
import { execFileSync, spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { accessSync, constants, existsSync, lstatSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

/** The browsers that the application looks for. */
export const BROWSERS = [
  ...["chromium", "google-chrome", "microsoft-edge"],
  ...["google-chrome-stable", "microsoft-edge-stable", "chromium-browser"],
  ...["google-chrome-beta", "google-chrome-unstable", "microsoft-edge-beta", "microsoft-edge-dev"],
];

/** What the machine must offer: any one of `names`, found in the Debian package `package`. */
const PROGRAMS = {
  git: { names: ["git"], package: "git" },
  // Elsewhere the application itself knows where to look.
  browser: { names: BROWSERS, package: "chromium", platform: "linux" },
};

export function findProgram(names) {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? "").split(delimiter)) {
      const file = join(folder, process.platform === "win32" ? `${name}.exe` : name);
      try {
        accessSync(file, constants.X_OK);
        return file;
      } catch {
        // The next folder may have it.
      }
    }
  }
  return undefined;
}

export async function setUp() {
  checkNode();
  // Both mostly wait for their servers. If one fails, the other must not go on by itself beside the next attempt.
  const programs = installPrograms().then(installOptional);
  const outcomes = await Promise.allSettled([programs, installPackages()]);
  const failed = outcomes.find(({ status }) => status === "rejected");
  if (failed) stop(failed.reason.message);
  for (const name of await programs) writeFileSync(tried(name), "");
  generateBrand();
}

function checkNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major > 20 || (major === 20 && minor >= 19)) return;
  stop(`Node.js 20.19 or newer is needed; this is ${process.versions.node}.`);
}

async function installPrograms() {
  const missing = Object.values(PROGRAMS).filter(
    (program) =>
      (!program.platform || program.platform === process.platform) &&
      !(program.names === BROWSERS && process.env.VORQ_BROWSER_BIN) &&
      !findProgram(program.names),
  );
  if (missing.length > 0) await installMissing(missing);
}

/**
 * The workbench opens without these programs too, so their installation is tried once and may fail. Answers which were
 * tried.
 */
async function installOptional() {
  if (process.platform !== "linux") return [];
  const hasDisplay = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  const missing = [
    // Folders can be typed too.
    ...(hasDisplay && !findProgram(["zenity", "kdialog"]) ? ["zenity"] : []),
    // Only plugins' hooks need it.
    ...(findProgram(["bwrap"]) ? [] : ["bubblewrap"]),
  ].filter((name) => !existsSync(tried(name)));
  const apt = missing.length > 0 && aptGet();
  if (!apt) return [];
  console.error(`Installing ${missing.join(", ")}…`);
  await apt("update");
  await apt("install", "-y", "--no-install-recommends", ...missing);
  return missing;
}

const tried = (name) => join(root, `node_modules/.${name}`);

async function installMissing(missing) {
  const packages = missing.map((program) => program.package);
  const apt = aptGet();
  if (!apt) {
    stop(
      `Missing: ${missing.map((program) => program.names.slice(0, 3).join(" or ")).join(", ")}.\n` +
        `Install ${packages.join(", ")} with your system's package manager and start again.`,
    );
  }
  console.error(`Installing ${packages.join(", ")}…`);
  const install = (...names) => apt("install", "-y", "--no-install-recommends", ...names);
  if (!(await apt("update")) || !(await install(...packages))) {
    throw new Error(`apt-get could not install ${packages.join(", ")}.`);
  }
  // The browser's own menus in the person's language can be done without.
  if (missing.includes(PROGRAMS.browser)) await install("chromium-l10n");
}

/** Runs apt-get and tells whether it succeeded; absent where it can't install anything. */
function aptGet() {
  const asRoot = process.getuid?.() === 0 ? [] : findProgram(["sudo"]) ? ["sudo"] : undefined;
  if (!findProgram(["apt-get"]) || !asRoot) return undefined;
  const environment = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  return (...words) => {
    // After a machine's start, the system often installs updates itself.
    const [program, ...rest] = [...asRoot, "apt-get", "-q", "-o", "DPkg::Lock::Timeout=120", ...words];
    const options = { env: environment, stdio: ["inherit", "ignore", "inherit"] };
    return succeeds(program, rest, options);
  };
}

async function succeeds(program, words, options) {
  const [status] = await once(spawn(program, words, options), "exit");
  return status === 0;
}

async function installPackages() {
  // Linked packages are another checkout's too, and an installation begins by deleting them.
  if (lstatSync(join(root, "node_modules"), { throwIfNoEntry: false })?.isSymbolicLink()) return;
  const wanted = createHash("sha256");
  const files = ["package.json", "package-lock.json", "gateway-client/package.json"].map((file) =>
    join(root, file),
  );
  for (const file of files) wanted.update(readFileSync(file));
  const digest = wanted.digest("hex");
  const stamp = join(root, "node_modules/.installed");
  // Where `NODE_ENV` or the person's settings say "production", npm leaves out what building needs.
  const isWhole = existsSync(join(root, "node_modules/esbuild"));
  if (isWhole && existsSync(stamp) && readFileSync(stamp, "utf8") === digest) return;
  // npm writes this list at the end of each installation, also of one made by hand.
  const installed = statSync(join(root, "node_modules/.package-lock.json"), { throwIfNoEntry: false });
  if (isWhole && installed && files.every((file) => statSync(file).mtimeMs <= installed.mtimeMs)) return;
  console.error("Installing packages…");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  // Warnings of packages about each other are nothing that a newcomer could act on.
  const isInstalled = await succeeds(npm, ["ci", "--include=dev", "--loglevel=error"], {
    cwd: root,
    stdio: ["ignore", "ignore", "inherit"],
    shell: process.platform === "win32",
  });
  if (!isInstalled) throw new Error("npm could not install the packages.");
  writeFileSync(stamp, digest);
}

function generateBrand() {
  execFileSync(process.execPath, [join(root, "branding/generate")], { stdio: "inherit" });
}

function stop(message) {
  console.error(message);
  process.exit(1);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) await setUp();
