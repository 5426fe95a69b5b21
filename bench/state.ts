import { mkdtempSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TurnLog } from "../src/host/engine/records/turn-log.ts";
import { createRegistryStore } from "../src/host/sessions/registry-store.ts";
import { writeJson } from "../src/host/state/json-file.ts";
import { type Figure, medianTime } from "./figure.ts";

export const figures: Figure[] = [
  {
    name: "state.write",
    goal: "<=2.5",
    measure: () =>
      inFolder(async (folder) => {
        const value = {
          rows: Array.from({ length: 1000 }, (_, id) => ({ id, text: "as rows go, ".repeat(5) })),
        };
        const locked = () => writeJson(join(folder, "state.json"), value);
        const bare = () => {
          const temporary = join(folder, "bare.json.tmp");
          writeFileSync(temporary, `${JSON.stringify(value, null, 2)}\n`);
          renameSync(temporary, join(folder, "bare.json"));
        };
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
        // Right after a change the file is read anew.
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
        const bare = () => {
          writeFileSync(join(folder, "bare.tmp"), text);
          renameSync(join(folder, "bare.tmp"), join(folder, "bare.json"));
        };
        const ratios: number[] = [];
        for (let round = 0; round < 9; round++) {
          ratios.push((await medianTime(25, turn)) / (await medianTime(25, bare)));
        }
        return ratios.sort((a, b) => a - b)[4] ?? Number.NaN;
      }),
  },
  {
    // What a turn costs somebody with years of sessions: a change, and reads right after it.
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

async function inFolder(measure: (folder: string) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "bench-state-"));
  try {
    return await measure(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
