import { mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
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
];

const session = (index: number) => [
  `session-${index}`,
  {
    cwd: `/home/dev/project-${index % 20}`,
    title: `What was asked in session ${index}`,
    createdAt: 1_700_000_000_000 + index,
    updatedAt: 1_700_000_000_000 + index,
    ompSessionFile: `/home/dev/sessions/${index}.jsonl`,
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
