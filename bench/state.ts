import {
  closeSync,
  fsyncSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { RunningWorkbench } from "../src/desktop/testing/running-workbench.ts";
import { TurnLog } from "../src/host/engine/records/turn-log.ts";
import { createRegistryStore } from "../src/host/sessions/registry-store.ts";
import { writeJson } from "../src/host/state/json-file.ts";
import { type Figure, medianTime } from "./figure.ts";

export const figures: Figure[] = [
  {
    name: "state.write",
    goal: "<=1.5",
    measure: () =>
      inFolder(async (folder) => {
        const value = {
          rows: Array.from({ length: 1000 }, (_, id) => ({ id, text: "as rows go, ".repeat(5) })),
        };
        const locked = () => writeJson(join(folder, "state.json"), value);
        const bare = () => writeBare(folder, `${JSON.stringify(value, null, 2)}\n`);
        // By turns, so that a busy machine slows both.
        const ratios: number[] = [];
        for (let round = 0; round < 9; round++) {
          ratios.push((await medianTime(25, locked)) / (await medianTime(25, bare)));
        }
        return ratios.sort((a, b) => a - b)[4] ?? Number.NaN;
      }),
  },
  {
    name: "state.reread",
    goal: "<=0.05",
    measure: () =>
      inFolder(async (folder) => {
        const file = join(folder, "sessions.json");
        writeJson(file, Object.fromEntries(Array.from({ length: 2000 }, (_, index) => session(index))));
        // A file that has just changed is read again at each request; wait until that is over.
        await new Promise((done) => setTimeout(done, 100));
        const { readRegistry } = createRegistryStore({ file });
        const start = performance.now();
        const { size } = readRegistry();
        const first = performance.now() - start;
        if (size !== 2000) throw new Error(`${size} sessions`);
        return (await medianTime(200, readRegistry)) / first;
      }),
  },
  {
    // All that one turn writes of itself, with years of others on record.
    name: "state.turn-full",
    goal: "<=1.5",
    measure: () =>
      inFolder(async (folder) => {
        const file = join(folder, "sessions.json");
        const ids = Array.from({ length: 2000 }, (_, index) => session(index));
        writeJson(file, Object.fromEntries(ids));
        const registry = createRegistryStore({ file });
        const turns = new TurnLog(() => join(folder, "turns"));
        const commit = "a".repeat(40);
        const record = { mode: "build" as const, commit, endCommit: commit, startedAt: 1, endedAt: 2 };
        const records = new Map(Array.from({ length: 200 }, (_, turn) => [turn, record]));
        for (const [id] of ids) turns.replace(String(id), records);
        const size = statSync(join(folder, "turns/session-7.jsonl")).size;
        let next = 200;
        const turn = () => {
          const number = next++;
          registry.touchSession("session-7", "1.bench");
          turns.begin("session-7", number, {
            mode: "build",
            unsent: "one more request",
            startedAt: Date.now(),
          });
          turns.add("session-7", number, { commit });
          turns.sent("session-7", number);
          registry.touchSession("session-7");
          turns.add("session-7", number, { endCommit: commit, paths: ["src/main.ts"], endedAt: Date.now() });
        };
        const text = "x".repeat(size);
        const bare = () => writeBare(folder, text);
        const ratios: number[] = [];
        for (let round = 0; round < 9; round++) {
          ratios.push((await medianTime(25, turn)) / (await medianTime(25, bare)));
        }
        return ratios.sort((a, b) => a - b)[4] ?? Number.NaN;
      }),
  },
  {
    // What a turn costs with years of sessions stored: a change, and reads right after it.
    name: "state.turn",
    goal: "<=3",
    measure: () =>
      inFolder(async (folder) => {
        const file = join(folder, "sessions.json");
        const all = Array.from({ length: 2000 }, (_, index) => session(index, "one more ".repeat(170)));
        writeJson(file, Object.fromEntries(all));
        const registry = createRegistryStore({ file });
        const turn = () => {
          if (!registry.touchSession("session-7")) throw new Error("not stored");
          for (let read = 0; read < 5; read++) registry.getEntry("session-7");
        };
        const bare = () => {
          const text = JSON.stringify(JSON.parse(readFileSync(file, "utf8")), null, 2);
          writeFileSync(join(folder, "bare.json"), text);
        };
        const ratios: number[] = [];
        for (let round = 0; round < 9; round++)
          ratios.push((await medianTime(5, turn)) / (await medianTime(5, bare)));
        return ratios.sort((a, b) => a - b)[4] ?? Number.NaN;
      }),
  },
  {
    // The time of a turn, from Enter to its end, with 5,000 stored sessions compared with 50.
    name: "state.list",
    goal: "<=1.3",
    async measure() {
      const [many, few] = [await withSessions(5000), await withSessions(50)];
      const ratios: number[] = [];
      for (let round = 0; round < 7; round++) ratios.push((await many.turn()) / (await few.turn()));
      await Promise.all([many.close(), few.close()]);
      // The first turn in a session starts its agent.
      return ratios.slice(1).sort((a, b) => a - b)[3] ?? Number.NaN;
    },
  },
];

const session = (index: number, note = "") => [
  `session-${index}`,
  {
    cwd: `/home/dev/project-${index % 20}`,
    title: `What was asked in session ${index}`,
    createdAt: 1_700_000_000_000 + index,
    updatedAt: 1_700_000_000_000 + index,
    ompSessionFile: `/home/dev/sessions/${index}.jsonl`,
    ...(note && { note }),
  },
];

/** The least that has to be done for a file that outlives a power failure. */
function writeBare(folder: string, text: string): void {
  const temporary = join(folder, "bare.tmp");
  const descriptor = openSync(temporary, "w");
  writeFileSync(descriptor, text);
  fsyncSync(descriptor);
  closeSync(descriptor);
  renameSync(temporary, join(folder, "bare.json"));
}

async function inFolder(measure: (folder: string) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "bench-state-"));
  try {
    return await measure(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Starts a workbench with this many sessions, one of which is open and can run turns. */
async function withSessions(count: number) {
  const workbench = await RunningWorkbench.start();
  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
  await workbench.end();
  const file = join(workbench.store, "sessions.json");
  const stored = JSON.parse(readFileSync(file, "utf8"));
  const others = Array.from({ length: count }, (_, index) => session(index));
  writeFileSync(file, JSON.stringify({ ...stored, ...Object.fromEntries(others) }));
  await workbench.open();
  const { page } = workbench;
  await page.getByRole("navigation").getByRole("button", { name: "liste os arquivos" }).click();
  await workbench.read(/arquivos?: /);
  let turns = 1;
  return {
    async turn() {
      turns++;
      const begun = performance.now();
      await workbench.write("liste os arquivos");
      await page.evaluate(turnEnded(turns));
      const time = performance.now() - begun;
      await page.waitForTimeout(500);
      return time;
    },
    close: () => workbench.close(),
  };
}

const turnEnded = (turns: number) => `new Promise((done) => {
  const look = () => {
    const { textContent } = document.querySelector("section.timeline");
    const isRunning = document.querySelector("[aria-label^=Parar]") !== null;
    if (textContent.split(/arquivos?: /).length > ${turns} && !isRunning) done();
    else requestAnimationFrame(look);
  };
  look();
})`;
