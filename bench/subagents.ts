import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createHostEngine } from "../src/host/engine/host-engine.ts";
import type { ScriptedChild } from "../src/host/engine/scripted-child.fixture.ts";
import { delegation } from "../src/host/engine/subagents/delegation.ts";
import { TestEngine } from "../src/host/engine/test-engine.fixture.ts";
import type { HarnessEventFrame } from "../src/host/harness/child/harness-child.ts";
import { stopShim } from "../src/host/harness/gateway-shim/shim-server.ts";
import type { AgentSink } from "../src/host/runners/session-runner.ts";
import { subagentInfo } from "../src/host/subagents/definitions/definition-file.ts";
import { validateSubagentDefinition } from "../src/host/subagents/definitions/validate-definition.ts";
import { SubagentRunStore } from "../src/host/subagents/runs/records/run-store.ts";
import { startGateway } from "../stand-ins/gateway/gateway.ts";
import { harnessExecutable } from "../stand-ins/harness/executable.ts";
import { type Figure, medianTime } from "./figure.ts";

const DELTAS = 20_000;
const STORED_RUNS = 500;
/** How long the model thinks about each review; a real one takes minutes. */
const REVIEWS_MS = [1_500, 2_000, 2_500, 3_000];

const deltas: HarnessEventFrame[] = Array.from({ length: DELTAS }, (_, index) => ({
  type: "message_update",
  assistantMessageEvent: { type: "text_delta", contentIndex: 0, delta: ` word ${index}` },
}));

export const figures: Figure[] = [
  {
    // A piece of the parent's answer, when it has handed on work 500 times, against never.
    name: "subagents.delta",
    goal: "<=1.1",
    async measure() {
      const ratios: number[] = [];
      await withParent(STORED_RUNS, (experienced) =>
        withParent(0, async (fresh) => {
          // Alternately, so that other work on the machine affects both.
          for (let round = 0; round < 20; round++) ratios.push((await experienced()) / (await fresh()));
        }),
      );
      return ratios.sort((a, b) => a - b)[10] ?? Number.NaN;
    },
  },
  {
    // From the call until the last of four reviews has ended, against the longest of them alone.
    name: "workflows.reviews",
    goal: "<=1.3",
    async measure() {
      const alone = await reviewTime(REVIEWS_MS.slice(-1));
      return (await reviewTime(REVIEWS_MS)) / alone;
    },
  },
];

/** Lets `work` measure deltas of a session that has that many runs on record. */
async function withParent(
  runs: number,
  work: (cost: () => Promise<number>) => Promise<unknown>,
): Promise<void> {
  const host = new TestEngine({ extend: delegation });
  const useStore = () => {
    process.env.VORQ_STORE_ROOT = host.folder;
  };
  useStore();
  try {
    const { id } = await host.idle();
    storeRuns(id, runs);
    const child: ScriptedChild = await host.followUp(id);
    child.write({ type: "message_start", message: { role: "assistant" } });
    host.events.push = () => 0;
    await work(() => {
      useStore();
      return medianTime(5, () => child.write(...deltas));
    });
  } finally {
    host.close();
  }
}

function storeRuns(sessionId: string, runs: number): void {
  const store = new SubagentRunStore();
  const role = validateSubagentDefinition({ name: "reader", description: "Reads.", systemPrompt: "Read." });
  const definition = subagentInfo(role, { scope: "personal", path: "/reader.md" }, "1");
  for (let run = 0; run < runs; run++) {
    store.create({
      ...{ id: `run-${run}`, parentSessionId: sessionId, parentTurnId: "turn-0" },
      ...{ ownerPid: process.pid, ownerId: "bench", definition, assignment: "Read.", result: "Read it." },
      policy: { cwd: "/", model: "m", mode: "build", permissionMode: "auto", tools: ["read"] },
      ...{ mode: "background", status: "completed", turnCount: 1, createdAt: run, updatedAt: run },
      delivery: { id: `delivery-${run}`, state: "delivered" },
    });
  }
}

/** How long the reviews of a workflow take, with real agents whose model answers after these times. */
async function reviewTime(times: readonly number[]): Promise<number> {
  const root = mkdtempSync(join(tmpdir(), "reviews-"));
  const [cwd, store] = [join(root, "project"), join(root, "store")];
  for (const folder of [cwd, store]) mkdirSync(folder, { mode: 0o700 });
  execFileSync("git", ["init", "--quiet"], { cwd });
  const script = (name: string, ...steps: object[]) =>
    writeFileSync(join(root, `${name}.json`), JSON.stringify(steps));
  const gateway = await startGateway();
  writeFileSync(
    join(store, "settings.json"),
    JSON.stringify({ baseUrl: gateway.baseUrl, apiKey: "practice" }),
  );
  Object.assign(process.env, {
    VORQ_STORE_ROOT: store,
    VORQ_HARNESS_BIN: await harnessExecutable(),
    STANDIN_SCRIPTS: root,
  });

  const step = (id: string, kind: string) => ({ id, kind, agent: "pr-review", assignment: `[[play:${id}]]` });
  const reviews = times.map((time) => `review-${time}`);
  for (const [index, id] of reviews.entries()) {
    script(id, { wait: times[index] }, { say: JSON.stringify({ kind: "review", findings: [] }) });
  }
  script("fix", { say: JSON.stringify({ kind: "fix", summary: "Nothing to do.", files: [] }) });
  const checks = [{ name: "all", passed: true, details: "" }];
  script("verify", { say: JSON.stringify({ kind: "verify", passed: true, checks }) });
  const definition = {
    ...{ schemaVersion: 1, name: "reviews", description: "", parameters: {}, maxParallel: 4 },
    steps: [...reviews.map((id) => step(id, "review")), step("fix", "fix"), step("verify", "verify")],
  };
  script(
    "parent",
    { host: "workflow_save", args: { definition } },
    { host: "workflow_run", args: { name: "reviews", parameters: {} } },
  );

  let isDone = false;
  const sink: AgentSink = {
    event: (_key, event) => {
      isDone ||= event.type === "done";
    },
    sessionEvent: () => {},
    adopted: () => {},
    sessionsChanged: () => {},
  };
  const agent = createHostEngine(sink);
  try {
    const turn = { draftId: "draft", turnId: "turn", cwd, prompt: "[[play:parent]]", turnIndex: 0 };
    const { sessionId } = await agent.start(turn);
    while (!isDone) await delay(10);
    const runs = (agent.listSubagentRuns?.(sessionId) ?? []).filter(
      ({ workflow }) => workflow?.kind === "review",
    );
    if (runs.length !== times.length || runs.some(({ status }) => status !== "completed")) {
      throw new Error(`The reviews ended as ${runs.map(({ status, error }) => error ?? status)}`);
    }
    const begun = Math.min(...runs.map(({ createdAt }) => createdAt));
    return Math.max(...runs.map(({ finishedAt = Number.NaN }) => finishedAt)) - begun;
  } finally {
    agent.dispose();
    stopShim();
    await gateway.close();
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}
