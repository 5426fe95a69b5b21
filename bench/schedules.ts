import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { TaskScheduler } from "../src/desktop/schedules/task-scheduler.ts";
import { createScheduledTaskStore } from "../src/desktop/schedules/tasks/task-store.ts";
import type { ScheduledTask } from "../src/shared/schedules/scheduled-tasks.ts";
import type { Figure } from "./figure.ts";

const TASKS = 1000;
const MINUTE_MS = 60_000;
const HOURS = 2;
const DRAWINGS = 7;

export const figures: Figure[] = [
  // Processor time in a minute in which none of many tasks is due.
  { name: "schedules.idle-ms", goal: "<=5", measure: idleCost },
  // A board at its limits, from the host's answer to the picture.
  { name: "whiteboard.draw-ms", goal: "<=100", measure: drawingTime },
];

/** Plays hours on a simulated clock, so that the process's other work hardly counts. */
async function idleCost(): Promise<number> {
  const root = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  let now = Date.now();
  let timer: { at: number; run: () => void } | undefined;
  const store = createScheduledTaskStore({ root: () => root, now: () => now });
  writeFileSync(store.file, JSON.stringify({ version: 1, tasks: manyTasks(now), runs: [] }));
  // A file that has just changed is read again at each request; wait until that is over.
  await new Promise((done) => setTimeout(done, 100));
  const nobody = async () => false;
  const scheduler = new TaskScheduler({
    runner: {
      startRun: async () => {},
      cancelRun: async () => {},
      cancelSession: nobody,
      idle: async () => {},
    },
    ...{ store, now: () => now, changed: () => {} },
    after(ms, run) {
      timer = { at: now + ms, run };
      return () => {
        timer = undefined;
      };
    },
    failed(error) {
      throw error;
    },
  });
  try {
    await scheduler.start();
    const before = process.cpuUsage();
    for (const end = now + HOURS * 60 * MINUTE_MS; timer && timer.at < end; timer.run()) now = timer.at;
    const { user, system } = process.cpuUsage(before);
    return (user + system) / 1000 / (HOURS * 60);
  } finally {
    await scheduler.dispose();
    rmSync(root, { recursive: true });
  }
}

const manyTasks = (now: number): ScheduledTask[] =>
  Array.from({ length: TASKS }, (_, index) => ({
    ...{ id: `task-${index}`, revision: 1, name: `Task ${index}`, prompt: "Look at the new errors." },
    ...{ projectPath: null, model: "", permissionMode: "auto", timezone: "America/Sao_Paulo" },
    ...{ schedule: { frequency: "daily", hour: 9, minute: 0 }, cron: "0 9 * * *", enabled: true },
    ...{ nextRunAt: now + 20 * 60 * MINUTE_MS, createdAt: now, updatedAt: now },
  }));

async function drawingTime(): Promise<number> {
  // It finds the page's sources from where it lies, so it must not become part of this file.
  const tools = pathToFileURL(resolve("scripts/page-browser.mjs")).href;
  const { buildPage, openPage, startBrowser }: typeof import("../scripts/page-browser.mjs") = await import(
    tools
  );
  const folder = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  await buildPage(folder);
  const browser = await startBrowser();
  try {
    const times: number[] = [];
    for (let round = 0; round < DRAWINGS; round++) {
      const page = await openPage(browser, folder, "whiteboard/full");
      times.push(Number(await page.evaluate(PICTURE_TIME)));
      await page.context().close();
    }
    // Other work on the machine can only make the time longer.
    return Math.min(...times);
  } finally {
    await browser.close();
    rmSync(folder, { recursive: true });
  }
}

/** Runs in the page, and ends when the frame with the first diagram has been drawn. */
const PICTURE_TIME = `new Promise((done) => {
  const look = () => {
    if (!document.querySelector(".drawing svg")) requestAnimationFrame(look);
    else setTimeout(() => done(performance.now() - performance.getEntriesByName("board-answer")[0].startTime));
  };
  look();
})`;
