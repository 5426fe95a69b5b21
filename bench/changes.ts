/*
 * Compares three jobs of the workbench with the plainest way to do the same: committing one file
 * and listing changes against the git command, and showing a PDF against a bare page with the same
 * library. The git figures run in a throwaway repository from inRepository, the document figure in
 * a running workbench beside a small local server. All three end in compared, which takes both
 * sides in turns and divides the medians, so 1 means equally fast and more means slower than the
 * plain way.
 */
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import { startBrowser } from "../scripts/page-browser.mjs";
import { pdfFile } from "../src/desktop/documents/office-file.fixture.ts";
import { RunningWorkbench } from "../src/desktop/testing/running-workbench.ts";
import { commitSelected, readCommitScope } from "../src/host/git/selective-commit/commit.ts";
import { Worktrees } from "../src/host/git/selective-commit/worktrees.ts";
import type { Figure } from "./figure.ts";

const FILES = 10_000;
const CHANGED = 50;
const ROUNDS = 15;
const DOCUMENT_ROUNDS = 7;
const DOCUMENT_BYTES = 20 * 1024 * 1024;
/**
 * Shared by the commit and the list figure, though each gives it a repository of its own.
 */
const worktrees = new Worktrees();

export const figures: Figure[] = [
  { name: "commit.selective", goal: "<=2.5", measure: () => inRepository(commitCost) },
  { name: "changes.list", goal: "<=1.5", measure: () => inRepository(listCost) },
  { name: "documents.page", goal: "<=1.3", measure: documentCost },
];

/** One of the changed files committed, against the same by hand. */
function commitCost(root: string): Promise<number> {
  // Both sides draw on this one counter, so each write differs from the last commit. With the same
  // text again git would find nothing to commit and fail.
  let round = 0;
  const path = fileName(0);
  const change = () => writeFileSync(join(root, path), `round ${round++}\n`);
  return compared(
    ROUNDS,
    async () => {
      change();
      // The scope is read after the change and before the clock starts, so the snapshot includes
      // the new text and only commitSelected is timed.
      const { snapshot } = await readCommitScope(worktrees, root);
      return timeOf(async () => {
        const result = await commitSelected(
          worktrees,
          root,
          snapshot,
          [{ path, source: "workingTree" }],
          "one",
        );
        // A failed commit comes back as a value; without this throw a quick failure would pass for
        // a quick commit.
        if (result.error) throw new Error(result.error);
      });
    },
    () => {
      change();
      return timeOf(() => git(root, "commit", "--quiet", "--message", "one", "--", path));
    },
  );
}

/** The list of changes, against `git status`. */
function listCost(root: string): Promise<number> {
  return compared(
    ROUNDS,
    () => timeOf(() => readCommitScope(worktrees, root)),
    () => timeOf(() => git(root, "status", "--porcelain", "--untracked-files=all")),
  );
}

async function inRepository(measure: (root: string) => Promise<number>): Promise<number> {
  const root = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  try {
    git(root, "init", "--quiet", "--initial-branch=main");
    // An identity in the repository itself lets the commits work on machines where git has none
    // configured.
    git(root, "config", "user.name", "Ana");
    git(root, "config", "user.email", "ana@example.test");
    // Else git tidies up in the background, also while the folder is removed.
    git(root, "config", "gc.auto", "0");
    for (let index = 0; index < FILES; index++) {
      // Indexes 0, 100, 200 and so on are the first of their folder, so the folder exists before a
      // file goes into it.
      if (index % 100 === 0) mkdirSync(join(root, `folder-${index / 100}`));
      writeFileSync(join(root, fileName(index)), `file ${index}\n`);
    }
    git(root, "add", "--all");
    git(root, "commit", "--quiet", "--message", "first");
    // Written after the commit, so these are unstaged changes. The indexes run from 0 to 49 * 150
    // = 7350, below FILES, and include file 0, the one that commitCost commits.
    for (let index = 0; index < CHANGED; index++)
      writeFileSync(join(root, fileName(index * 150)), "changed\n");
    return await measure(root);
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

/**
 * A hundred files to a folder: index 250 gives folder-2/file-250.txt.
 */
const fileName = (index: number) => `folder-${Math.floor(index / 100)}/file-${index}.txt`;

/**
 * Blocks until git ends and throws when it exits with an error, so a failed command stops the
 * measurement. The pipe keeps git's output off the console.
 */
const git = (root: string, ...args: string[]) => execFileSync("git", args, { cwd: root, stdio: "pipe" });

/** From the click to the first page in the panel, against the same library on a page that holds nothing else. */
async function documentCost(): Promise<number> {
  // Random bytes hardly compress, so the file stays at about 20 MB however it is stored or sent.
  const document = pdfFile(["First page"], randomBytes(DOCUMENT_BYTES));
  const [workbench, browser, bare] = await Promise.all([
    RunningWorkbench.start(),
    startBrowser(),
    serve(document),
  ]);
  try {
    const { page, project } = workbench;
    writeFileSync(join(project, "large.pdf"), document);
    await workbench.begin("liste os arquivos");
    await workbench.read(/arquivos?: /);
    await page.getByRole("button", { name: "Alterações", exact: true }).click();
    return await compared(
      DOCUMENT_ROUNDS,
      () => timeInPanel(page),
      async () => {
        // A new page each time, as the panel opens a new frame each time.
        const other = await browser.newPage();
        await other.goto(bare.address);
        // The page's own clock starts with its navigation, and evaluate waits for the promise. The
        // time therefore runs from opening to the drawn page, without the trip back to this
        // process.
        const time = await other.evaluate("shown");
        await other.close();
        return time as number;
      },
    );
  } finally {
    bare.close();
    await browser.close();
    await workbench.close();
  }
}

/**
 * Opens the list of changes untimed, then times inside the page, so the driver's round trips don't
 * count. The listener is in place before the click and lets messages of other types pass until the
 * one that says the document is shown.
 */
async function timeInPanel(page: Page): Promise<number> {
  await page.getByRole("tab", { name: "Alterações" }).click();
  await page.getByRole("button", { name: "Ver documento" }).waitFor();
  return page.evaluate(`new Promise((done) => {
    const start = performance.now();
    addEventListener("message", function hear({ data }) {
      if (data.type !== "shown") return;
      removeEventListener("message", hear);
      done(performance.now() - start);
    });
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Ver documento").click();
  })`);
}

/** A page with the library and the document alone; its `shown` tells how long after its opening the first page came. */
async function serve(document: Buffer) {
  const library = resolve("node_modules/pdfjs-dist");
  const page = `<!doctype html><canvas></canvas><script type="module">
    globalThis.shown = (async () => {
      const { getDocument, GlobalWorkerOptions } = await import("./build/pdf.min.mjs");
      GlobalWorkerOptions.workerSrc = "./build/pdf.worker.min.mjs";
      const data = await (await fetch("./document")).arrayBuffer();
      const first = await (await getDocument({ data, standardFontDataUrl: "./standard_fonts/" }).promise).getPage(1);
      const viewport = first.getViewport({ scale: 1 });
      const canvas = document.querySelector("canvas");
      Object.assign(canvas, { width: viewport.width, height: viewport.height });
      await first.render({ canvas, viewport }).promise;
      return performance.now();
    })();
  </script>`;
  const server = createServer(({ url = "/" }, response) => {
    const isLibrary = url.startsWith("/build/") || url.startsWith("/standard_fonts/");
    const isScript = url.endsWith(".mjs");
    // Browsers refuse a module script without a JavaScript type. The fonts and the document are
    // fetched as bytes, so their type doesn't matter.
    response.setHeader("content-type", isScript ? "text/javascript" : "text/html");
    // Makes the browser fetch library and document anew in each round instead of taking them from
    // its cache.
    response.setHeader("cache-control", "no-store");
    response.end(url === "/" ? page : isLibrary ? readFileSync(join(library, url)) : document);
  });
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close: () => server.close(),
  };
}

/** The medians of two times, the one against the other. They are taken in turns, since machines are noisy. */
async function compared(
  rounds: number,
  ours: () => Promise<number>,
  other: () => Promise<number>,
): Promise<number> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round <= rounds; round++) {
    const pair = [await ours(), await other()] as const;
    // The first round warms both up.
    if (round > 0) for (const side of [0, 1] as const) times[side].push(pair[side]);
  }
  // With the warm-up gone each list holds exactly as many times as there are rounds, and halving
  // an odd number gives the middle: index 7 of 15, or 3 of 7.
  const [median, otherMedian] = times.map((list) => list.sort((a, b) => a - b)[rounds >> 1] ?? Number.NaN);
  return (median ?? Number.NaN) / (otherMedian ?? Number.NaN);
}

/**
 * Awaiting takes both kinds of work: a promise is waited for, while a blocking call such as git
 * has already finished by then.
 */
async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
