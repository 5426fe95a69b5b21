// Tries one area of the workbench page without the host:
//   npm run page -- code/start       opens it in a window and builds it again on every change
//   npm run page:look -- code        writes pictures of all its recordings to test-pictures/
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { buildPage, openPage, startBrowser } from "./page-browser.mjs";
import { workbenchPage } from "./page-build.mjs";
import { root, setUp } from "./setup.mjs";

/**
 * look pictures each recording in both sizes, each once light in Portuguese and once dark in
 * English, which makes four files a recording. The file names carry only the width, so the widths
 * must differ.
 */
const SIZES = [
  { width: 1360, height: 900 },
  { width: 940, height: 600 },
];

const [action, wanted = ""] = process.argv.slice(2);
/**
 * Looked up before setUp, so a wrong or missing name ends with the list of areas before anything
 * is installed or built.
 */
const recordings = recordingsOf(wanted);
if (recordings.length === 0) {
  const areas = readdirSync(join(root, "src/page/areas"), { recursive: true })
    .filter((name) => basename(name) === "recording.ts")
    .map((name) => dirname(name).replaceAll("\\", "/"));
  console.error(`The areas with recordings are ${areas.sort().join(", ")}.`);
  process.exit(1);
}
await setUp();
const folder = mkdtempSync(join(tmpdir(), "workbench-page-"));
// Exit handlers can't wait for promises, hence the synchronous removal.
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
if (action === "look") await look();
else await open(recordings[0]);

/** "code" means all recordings of the area, "code/start" this one. */
function recordingsOf(name) {
  // For "code/start" this tries the folder code/start, then code. For "code" the second candidate
  // is empty and skipped; without a name both are, which gives no recordings.
  for (const area of [name, name.slice(0, Math.max(0, name.lastIndexOf("/")))]) {
    const file = join(root, "src/page/areas", area, "recording.ts");
    if (area === "" || !existsSync(file)) continue;
    // The names come from the source text, so only an "export const" at the start of a line
    // counts.
    const exported = [...readFileSync(file, "utf8").matchAll(/^export const (\w+)/gm)].map(
      (match) => match[1],
    );
    // The match is by prefix: "code/run" would also keep code/running, and open takes the first in
    // the file's order.
    return exported
      .map((recording) => `${area}/${recording}`)
      .filter((recording) => recording.startsWith(name));
  }
  return [];
}

async function look() {
  await buildPage(folder);
  const browser = await startBrowser();
  mkdirSync(join(root, "test-pictures"), { recursive: true });
  for (const recording of recordings) {
    for (const size of SIZES) {
      for (const [dark, language] of [
        [false, "pt-BR"],
        [true, "en"],
      ]) {
        const page = await openPage(browser, folder, recording, { ...size, dark, language });
        // The same page has shown the recording before.
        for (const event of ["console", "pageerror"]) page.removeAllListeners(event);
        page.on("console", (message) => console.log(`${recording}: ${message.text()}`));
        page.on("pageerror", (error) => console.log(`${recording}: ${error.stack}`));
        await page.waitForTimeout(600);
        const name = `${recording.replaceAll("/", "-")}-${size.width}-${dark ? "dark" : "light"}.png`;
        await page.screenshot({ path: join(root, "test-pictures", name) });
        console.log(`test-pictures/${name}`);
      }
    }
  }
  await browser.close();
}

async function open(recording) {
  if (process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    console.error("A window needs a display, and there is none here. `npm run page:look` writes pictures.");
    process.exit(1);
  }
  const esbuild = await import("esbuild");
  const browser = await startBrowser({ headless: false });
  // Still undefined during the first rebuild, so the plugin reloads nothing until openPage has
  // answered.
  let page;
  const reload = {
    name: "reload",
    setup(build) {
      build.onEnd(async ({ errors }) => {
        if (errors.length === 0) await page?.reload();
      });
    },
  };
  const options = workbenchPage(folder, { minify: false });
  // The lists are joined because reload alone would replace the plugin that puts in the brand's
  // colours.
  const context = await esbuild.context({ ...options, plugins: [...options.plugins, reload] });
  // The first build must have written its files before openPage serves them from the folder.
  await context.rebuild();
  page = await openPage(browser, folder, recording);
  await context.watch();
  // Waits here until the page is closed; dispose then ends the watching.
  await new Promise((closed) => page.on("close", closed));
  await browser.close();
  await context.dispose();
}
