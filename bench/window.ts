import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { RunningWorkbench } from "../src/desktop/testing/running-workbench.ts";
import { findBrowser } from "../src/shell/engine/browser-process.ts";
import { driveWorkbench } from "../src/shell/testing.ts";
import { responseEvents, responseOf } from "../stand-ins/gateway/answers/responses.ts";
import { Conversation } from "../stand-ins/harness/conversation/conversation.ts";
import { NO_USAGE } from "../stand-ins/harness/conversation/records.ts";
import type { Figure } from "./figure.ts";

const STARTS = 5;
const TURNS = 500;
const DELTAS_A_SECOND = 200;
const WATCHED_SECONDS = 5;
const IDLE_SECONDS = 20;
/** By then the application has done what it puts off at its start, and has cleaned up its memory once. */
const SETTLED_MS = 45_000;

export const figures: Figure[] = [
  {
    // From `npm start` with nothing to build to a page one can write in, against the browser alone. Of it npm, Node.js and
    // a browser with an empty window of our kind take 2.
    name: "window.start",
    goal: "<=2.5",
    async measure() {
      const folder = mkdtempSync(join(tmpdir(), "window-"));
      const site = createServer((_, response) =>
        response.setHeader("content-type", "text/html").end("<title>Static</title>Written here: <input>"),
      ).listen(0, "127.0.0.1");
      await once(site, "listening");
      const { port } = site.address() as AddressInfo;
      const ours = () => timeToWrite(folder);
      const alone = () =>
        timeTo(join(folder, "alone"), "input", () =>
          spawn(
            findBrowser(process.env) ?? "",
            [
              "--headless=new",
              "--remote-debugging-port=0",
              `--user-data-dir=${join(folder, "alone/engine/1")}`,
              "--no-first-run",
              "--no-default-browser-check",
              `--host-resolver-rules=MAP workbench.localhost:80 127.0.0.1:${port}`,
              ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
              "http://workbench.localhost/index.html",
            ],
            { stdio: "ignore", detached: true },
          ),
        );
      const times: [number, number][] = [];
      // The first start of a profile sets it up, and does not count.
      for (let round = 0; round <= STARTS; round++) times.push([await ours(), await alone()]);
      site.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
      return median(times.slice(1).map(([mine, other]) => mine / other));
    },
  },
  {
    // The first start ever, against the one after it.
    name: "window.first-start",
    goal: "<=1.5",
    async measure() {
      const ratios: number[] = [];
      for (let round = 0; round < STARTS; round++) {
        const folder = mkdtempSync(join(tmpdir(), "window-"));
        ratios.push((await timeToWrite(folder)) / (await timeToWrite(folder)));
        rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
      }
      return median(ratios);
    },
  },
  {
    // How often a second one of its threads wakes, with nothing running and another window in front. A caret that blinks
    // makes it 60.
    name: "window.idle-wakes",
    goal: "<=40",
    measure: async () => (await atRest()).wakes,
  },
  {
    // Percent of a core that it uses meanwhile. On a busy machine each waking costs several times as much.
    name: "window.idle-cpu",
    goal: "<=0.8",
    measure: async () => (await atRest()).cpu,
  },
  {
    // The fewest frames a second while any of it grows: long code, a long table, four answers side by side.
    name: "window.frames",
    goal: ">=55",
    measure: async () => Math.min(...Object.values(await growing()).map(({ frames }) => frames)),
  },
  {
    // From a key press until its letter is painted, in a session of 5,000 items. The wait for the frame is 8 of it.
    name: "window.typing-ms",
    goal: "<=20",
    async measure() {
      const { code, table } = await growing();
      return Math.max(code.key, table.key);
    },
  },
  {
    // The same in one of four panes, in each of which an answer grows.
    name: "window.panes-ms",
    goal: "<=25",
    measure: async () => (await growing()).panes.key,
  },
  {
    // From Enter to the answer in an old session that was just opened, against the next request there.
    name: "window.reopened",
    goal: "<=3",
    async measure() {
      const workbench = await RunningWorkbench.start();
      let answers = 0;
      const answer = async () => {
        const began = performance.now();
        await workbench.write("liste os arquivos");
        // Looks at every frame: a locator looks after 270 ms and then not before 770.
        await workbench.page.evaluate(answersShown(++answers));
        return performance.now() - began;
      };
      await workbench.page.keyboard.press("Control+n");
      await answer();
      const ratios: number[] = [];
      for (let round = 0; round < 5; round++) {
        await workbench.end();
        await workbench.open();
        await workbench.page
          .getByRole("navigation")
          .getByRole("button", { name: "liste os arquivos" })
          .click();
        await workbench.timeline
          .getByText(/arquivos?: /)
          .nth(answers - 1)
          .waitFor();
        ratios.push((await answer()) / (await answer()));
      }
      await workbench.close();
      return median(ratios);
    },
  },
  {
    // From the page to the host and back, each with 1 KB, 16 at once.
    name: "window.requests",
    goal: ">=3000",
    async measure() {
      const workbench = await RunningWorkbench.start();
      const rate = () => workbench.page.evaluate<number>(REQUESTS);
      await rate();
      const measured = await rate();
      await workbench.close();
      return measured;
    },
  },
];

let rested: ReturnType<typeof watchRest> | undefined;
const atRest = () => {
  rested ??= watchRest();
  return rested;
};

async function watchRest(): Promise<{ wakes: number; cpu: number }> {
  const folder = mkdtempSync(join(tmpdir(), "window-"));
  const program = startWorkbench(folder);
  const { page, close } = await driveWorkbench(join(folder, "ours"));
  await page.locator("textarea").waitFor();
  // Without a screen every window is in front; this takes its caret away, as another window would.
  await page.evaluate("document.activeElement.blur()");
  await close();
  await pause(SETTLED_MS);
  const before = threadsOf(program);
  await pause(IDLE_SECONDS * 1000);
  const { time, wakes } = since(before, threadsOf(program));
  await endGroup(-(program.pid as number));
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return { wakes: wakes / IDLE_SECONDS, cpu: (100 * time) / 1e9 / IDLE_SECONDS };
}

const answersShown = (count: number) => `new Promise((done, fail) => {
  setTimeout(() => fail(new Error("Answer ${count} did not come.")), 30000);
  const look = () => {
    const text = document.querySelector("section.timeline")?.textContent ?? "";
    if (text.split(/arquivos?: /).length > ${count}) done();
    else requestAnimationFrame(look);
  };
  look();
})`;

const REQUESTS = `(async () => {
  const params = { text: "x".repeat(1000) };
  const begun = performance.now();
  let sent = 0;
  const ask = async () => {
    while (sent++ < 10000) await vorq.app("app/auth/state", params);
  };
  await Promise.all(Array.from({ length: 16 }, ask));
  return 10000 / ((performance.now() - begun) / 1000);
})()`;

let measured: ReturnType<typeof watchGrowing> | undefined;
/** All figures of growing answers come from one run. */
const growing = () => {
  measured ??= watchGrowing();
  return measured;
};

/** The median time of a key press in milliseconds, and the frames a second. */
interface Felt {
  key: number;
  frames: number;
}

async function watchGrowing(): Promise<Record<"code" | "table" | "panes", Felt>> {
  const workbench = await RunningWorkbench.start();
  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
  await workbench.end();
  lengthen(workbench.store);
  // Without a screen a window would be too small for four panes.
  const bounds = JSON.stringify({ width: 1600, height: 1000 });
  writeFileSync(join(workbench.store, "../user/window-bounds.json"), bounds);
  await workbench.open();
  const { gateway, page } = workbench;
  await page.getByRole("navigation").getByRole("button", { name: "liste os arquivos" }).click();
  await workbench.read(`no turno ${TURNS - 1}`);
  // The agent shortens so long a conversation first.
  await workbench.write("liste os arquivos");
  await workbench.timeline
    .getByText(/arquivos?: /)
    .last()
    .waitFor();
  await pause(1000);
  const answer = (begun: string, rest: string) => {
    const events = [...answerEvents(begun, `${rest}\n\nFim.`)];
    gateway.play({ route: "/responses", events, waitPiece: (1000 * DELTAS_A_PIECE) / DELTAS_A_SECOND });
  };
  const besides = async (begun: string, rest: string) => {
    answer(begun, rest);
    await workbench.write("explique");
    await page.getByText("valor599").first().waitFor();
    const felt = await whileWriting(page);
    await page.locator("textarea").fill("");
    await page.getByText("Fim.", { exact: true }).last().waitFor();
    await pause(1000);
    return felt;
  };
  const code = await besides(`\`\`\`ts\n${codeLines(0, 600)}`, `${codeLines(600, 1100)}\`\`\``);
  const table = await besides(`| a | b |\n|---|---|\n${tableRows(0, 600)}`, tableRows(600, 1200));

  for (const name of ["um", "dois", "três", "quatro"]) {
    await workbench.begin(`liste os arquivos ${name}`);
    await workbench.read(/arquivos?: /);
    await pause(1500);
  }
  await page.keyboard.press("Control+k");
  await page.locator("dialog.palette input").fill("Quatro painéis");
  await page.keyboard.press("Enter");
  const consoles = page.locator("section.pane textarea");
  await consoles.nth(3).waitFor();
  for (let pane = 0; pane < 4; pane++) {
    answer(ANSWER.repeat(20), ANSWER.repeat(100));
    await consoles.nth(pane).click();
    await workbench.write("explique");
    await page.locator("section.pane").nth(pane).getByText("O que mudou").first().waitFor();
  }
  const panes = await whileWriting(page);
  await workbench.close();
  return { code, table, panes };
}

const codeLines = (from: number, to: number) =>
  lines(from, to, (line) => `  const valor${line} = calcula(${line}, "texto ${line}"); // nota ${line}`);
const tableRows = (from: number, to: number) =>
  lines(from, to, (line) => `| linha ${line} | \`valor${line}\` e **um texto** que explica |`);
const lines = (from: number, to: number, text: (line: number) => string) =>
  Array.from({ length: to - from }, (_, index) => `${text(from + index)}\n`).join("");

async function whileWriting(page: Page): Promise<Felt> {
  // By then the code that was shown first has its colours.
  await pause(1500);
  const watched = page.evaluate<{ frames: number; keys: number[] }>(WATCH);
  for (const end = Date.now() + WATCHED_SECONDS * 1000; Date.now() < end; await pause(90)) {
    await page.keyboard.press("a");
  }
  const { frames, keys } = await watched;
  return { key: median(keys), frames };
}

const WATCH = `new Promise((done) => {
  const begun = performance.now();
  const keys = [];
  const noteKey = ({ timeStamp }) => requestAnimationFrame(() => {
    // Arrives when the frame has been laid out and painted.
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => keys.push(performance.now() - timeStamp);
    port2.postMessage(0);
  });
  addEventListener("keydown", noteKey, true);
  let frames = 0;
  const count = (now) => {
    frames++;
    const seconds = (performance.now() - begun) / 1000;
    if (seconds < ${WATCHED_SECONDS}) return requestAnimationFrame(count);
    removeEventListener("keydown", noteKey, true);
    done({ frames: frames / seconds, keys });
  };
  requestAnimationFrame(count);
})`;

/** Ten items a turn: a request, eight steps, an answer. */
function lengthen(store: string): void {
  const sessions = join(store, "harness/sessions");
  const file = readdirSync(sessions).find((name) => name.endsWith(".jsonl"));
  const conversation = Conversation.open(join(sessions, file ?? ""));
  const said = { role: "assistant" as const, usage: NO_USAGE, model: "practice", timestamp: Date.now() };
  for (let turn = 0; turn < TURNS; turn++) {
    conversation.append({ role: "user", content: `Pedido ${turn}: corrija o erro.`, timestamp: Date.now() });
    const calls = Array.from({ length: 8 }, (_, step) => ({
      type: "toolCall" as const,
      id: `${turn}:${step}`,
      name: "read",
      arguments: { path: `src/file-${step}.ts` },
    }));
    conversation.append({ ...said, content: calls, stopReason: "toolUse" });
    for (const { id, name } of calls) {
      const content = [{ type: "text" as const, text: "uma linha\noutra linha\n" }];
      conversation.append({
        role: "toolResult",
        toolCallId: id,
        toolName: name,
        content,
        isError: false,
        timestamp: Date.now(),
      });
    }
    const text = `O motivo era **a ordem** dos eventos no turno ${turn}.\n\n- um ponto\n- outro ponto`;
    conversation.append({ ...said, content: [{ type: "text", text }], stopReason: "stop" });
  }
}

const DELTAS_A_PIECE = 4;

/** The beginning of an answer at once, the rest some deltas at a time, since timers are coarse. */
function* answerEvents(begun: string, rest: string): Generator<string> {
  let piece = "";
  let deltas = 0;
  let left = begun.length;
  for (const event of responseEvents(responseOf({ text: begun + rest }, { model: "practice" }))) {
    piece += `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;
    if (String(event.type).endsWith(".delta")) {
      left -= String(event.delta).length;
      if (left > 0 || ++deltas % DELTAS_A_PIECE !== 0) continue;
    }
    if (left > 0) continue;
    yield piece;
    piece = "";
  }
  yield piece;
}

const ANSWER = `## O que mudou

A fila agora entrega **na ordem em que os eventos chegam**, e quem lê recebe tudo de um quadro de uma vez.

- \`take\` só guarda o evento
- \`settle\` aplica o que está guardado

\`\`\`ts
export function gather<T>(apply: (arrived: readonly T[]) => void) {
  let waiting: T[] = [];
  const settle = () => {
    const arrived = waiting; // nada se perde entre dois quadros
    waiting = [];
    if (arrived.length > 0) apply(arrived);
  };
  return { take: (item: T) => waiting.push(item), settle };
}
\`\`\`

`;

/** All that it keeps is in `folder`. */
const startWorkbench = (folder: string) =>
  spawn("npm", ["start"], {
    env: {
      ...process.env,
      HOME: folder,
      VORQ_STORE_ROOT: join(folder, "store"),
      VORQ_USER_DATA: join(folder, "ours"),
      VORQ_HEADLESS: "1",
      VORQ_TESTING: "1",
    },
    stdio: "ignore",
    detached: true,
  });

const timeToWrite = (folder: string) =>
  timeTo(join(folder, "ours"), "textarea", () => startWorkbench(folder));

interface Work {
  /** In nanoseconds. */
  time: number;
  wakes: number;
}

/** What each thread of a program, and of all that it started, has done so far. */
function threadsOf({ pid }: ChildProcess): Map<string, Work> {
  const parents = new Map<number, number>();
  for (const name of readdirSync("/proc")) {
    // The program's name comes first and may hold anything.
    const fields = /^\d+$/.test(name) && read(`/proc/${name}/stat`).split(") ").at(-1)?.split(" ");
    if (fields) parents.set(Number(name), Number(fields[1]));
  }
  const isOurs = (id: number | undefined): boolean => id === pid || (!!id && isOurs(parents.get(id)));
  const threads = new Map<string, Work>();
  for (const id of [...parents.keys()].filter(isOurs)) {
    for (const thread of unlessGone(() => readdirSync(`/proc/${id}/task`), [])) {
      const folder = `/proc/${id}/task/${thread}`;
      const wakes = /^voluntary_ctxt_switches:\s+(\d+)/m.exec(read(`${folder}/status`))?.[1];
      const time = read(`${folder}/schedstat`).split(" ")[0];
      if (wakes && time) threads.set(folder, { time: Number(time), wakes: Number(wakes) });
    }
  }
  return threads;
}

const read = (file: string) => unlessGone(() => readFileSync(file, "utf8"), "");

/** A process or thread may end while it is looked at. */
function unlessGone<Found>(look: () => Found, nothing: Found): Found {
  try {
    return look();
  } catch {
    return nothing;
  }
}

function since(before: ReadonlyMap<string, Work>, now: ReadonlyMap<string, Work>): Work {
  const sum = { time: 0, wakes: 0 };
  for (const [thread, { time, wakes }] of now) {
    sum.time += time - (before.get(thread)?.time ?? 0);
    sum.wakes += wakes - (before.get(thread)?.wakes ?? 0);
  }
  return sum;
}

/** Milliseconds until the page is painted, with an element that one can write in. */
async function timeTo(userData: string, element: string, start: () => ChildProcess): Promise<number> {
  const began = Date.now();
  const program = start();
  const { page, close } = await driveWorkbench(userData);
  await page.locator(element).waitFor();
  const paint = "performance.getEntriesByName('first-contentful-paint')[0]";
  while (!(await page.evaluate(`${paint} !== undefined`))) await pause(20);
  const painted = await page.evaluate<number>(`performance.timeOrigin + ${paint}.startTime`);
  await close();
  await endGroup(-(program.pid as number));
  return painted - began;
}

/** What `npm` started goes on for a moment when `npm` has ended. */
async function endGroup(group: number): Promise<void> {
  process.kill(group, "SIGTERM");
  try {
    for (;;) {
      await pause(20);
      process.kill(group, 0);
    }
  } catch {
    // No process of the group is left.
  }
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}
