import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DOORS, longestWait } from "../src/desktop/testing/floods.ts";
import { Bridge } from "../src/host/bridge/bridge.ts";
import { writeJson } from "../src/host/state/json-file.ts";
import type { AgentEvent } from "../src/shared/protocol/agent-events.ts";
import { type Figure, medianTime } from "./figure.ts";

const DELTA: AgentEvent = { type: "assistant-delta", text: "word ", partId: "p" };
const EVENTS = 50_000;

export const figures: Figure[] = [
  {
    // How much more a piece of text costs when there are many sessions.
    name: "bridge.delta",
    goal: "<=1.5",
    measure: async () => (await deltaTime(2000)) / (await deltaTime(1)),
  },
  {
    // The longest wait for the list of sessions while a hostile peer floods one of the places where something comes in.
    name: "flood.wait-ms",
    goal: "<=250",
    measure: floodWait,
  },
];

async function floodWait(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  process.env.VORQ_STORE_ROOT = folder;
  const bridge = new Bridge(() => undefined);
  const waits: number[] = [];
  try {
    for (const door of Object.keys(DOORS)) {
      for (const flood of ["endless", "huge"] as const) {
        waits.push(await longestWait([door], flood, folder, () => bridge.handle("sessions/list", {})));
      }
    }
    return Math.max(...waits);
  } finally {
    await bridge.dispose();
    delete process.env.VORQ_STORE_ROOT;
    rmSync(folder, { recursive: true });
  }
}

async function deltaTime(sessions: number): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  process.env.VORQ_STORE_ROOT = folder;
  const entry = { cwd: folder, title: "What was asked", createdAt: 1, updatedAt: 1 };
  const names = Array.from({ length: sessions }, (_, index) => `session-${index}`);
  writeJson(join(folder, "sessions.json"), Object.fromEntries(names.map((name) => [name, entry])));
  // A file that has just changed is read again at each request; wait until that is over.
  await new Promise((done) => setTimeout(done, 100));
  const bridge = new Bridge(() => undefined);
  try {
    return await medianTime(21, () => {
      for (let event = 0; event < EVENTS; event++) bridge.event("session-0", DELTA, "turn");
    });
  } finally {
    bridge.dispose();
    delete process.env.VORQ_STORE_ROOT;
    rmSync(folder, { recursive: true });
  }
}
