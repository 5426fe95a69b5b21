import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startGateway } from "../stand-ins/gateway/gateway.ts";
import { startStrictModel } from "../stand-ins/harness/strict-model.fixture.ts";
import { startHarness } from "../stand-ins/harness/test-harness.ts";
import type { CallSurroundings } from "../stand-ins/harness/tools/native-tools.ts";
import { searchText } from "../stand-ins/harness/tools/search.ts";
import { type Figure, medianTime } from "./figure.ts";

const STARTS = 15;
const DELTAS = 20_000;

export const figures: Figure[] = [
  {
    // The harness until its ready frame, against Node.js doing nothing.
    name: "stand-ins.start",
    goal: "<=2",
    async measure() {
      const times: number[] = [];
      for (let round = 0; round < STARTS; round++) {
        const harness = await startHarness();
        await harness.next("ready");
        times.push(performance.now() - harness.startedAt);
        await harness.close();
      }
      const ready = times.sort((a, b) => a - b)[Math.floor(STARTS / 2)] ?? Number.NaN;
      const nothing = await medianTime(STARTS, () => once(spawn(process.execPath, ["-e", "0"]), "close"));
      return ready / nothing;
    },
  },
  {
    // Pieces of text a second from the practice gateway to one client.
    name: "stand-ins.deltas",
    goal: ">=5000",
    async measure() {
      const gateway = await startGateway();
      const command = "x".repeat(20 * DELTAS);
      const body = { model: "practice", stream: true, input: `run \`${command}\``, tools: [bash] };
      const start = performance.now();
      const exchange = request(`${gateway.baseUrl}/responses`, {
        method: "POST",
        headers: { authorization: "Bearer practice" },
      });
      exchange.end(JSON.stringify(body));
      const [response] = await once(exchange, "response");
      let text = "";
      for await (const chunk of response.setEncoding("utf8")) text += chunk;
      const seconds = (performance.now() - start) / 1000;
      const deltas = text.split("event: response.function_call_arguments.delta").length - 1;
      await gateway.close();
      if (deltas < DELTAS) throw new Error(`only ${deltas} pieces arrived`);
      return deltas / seconds;
    },
  },
  {
    // From the end of an answer to the next request, its call carried out: with 300 answers before it.
    name: "agent.round-ms",
    goal: "<=15",
    async measure() {
      const requests = await task("openai-completions", 340, 6000);
      const times = requests.map(({ at }, index) => at - (requests[index - 1]?.answeredAt ?? 0));
      return median(times.slice(300));
    },
  },
  {
    // How much of what is sent was sent before, and stands at the same place: servers take less for it.
    name: "agent.cached",
    goal: ">=0.95",
    async measure() {
      const shares = [];
      for (const api of ["openai-responses", "openai-completions", "anthropic-messages"]) {
        const bodies = (await task(api, 50, 1000)).map(({ raw }) => raw.replaceAll(MARK, ""));
        const known = bodies.slice(1).map((body, index) => commonLength(body, bodies[index] ?? ""));
        shares.push(sum(known) / sum(bodies.slice(1).map(({ length }) => length)));
      }
      return Math.min(...shares);
    },
  },
  {
    // A word in 4000 files, against git's own search.
    name: "agent.search",
    goal: "<=1.5",
    async measure() {
      const folder = mkdtempSync(join(tmpdir(), "search-"));
      try {
        for (let index = 0; index < 4000; index++) {
          writeFileSync(
            join(folder, `${index}.ts`),
            `${"const value = compute(1);\n".repeat(400)}// ${index}\n`,
          );
        }
        execFileSync("git", ["init", "--quiet"], { cwd: folder });
        execFileSync("git", ["add", "."], { cwd: folder });
        const surroundings = { cwd: folder, signal: new AbortController().signal } as CallSurroundings;
        const ours = await medianTime(9, () => searchText({ pattern: "// 39\\d\\d" }, surroundings));
        const words = ["grep", "-nIP", "--untracked", "-e", "// 39\\d\\d"];
        return ours / (await medianTime(9, () => once(spawn("git", words, { cwd: folder }), "close")));
      } finally {
        rmSync(folder, { recursive: true });
      }
    },
  },
];

const MARK = ',"cache_control":{"type":"ephemeral"}';
const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

function commonLength(one: string, other: string): number {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  return length;
}

/** The requests of a task in which each answer reads a file of so many characters. */
async function task(api: string, answers: number, characters: number) {
  const read = { id: "read", name: "read", args: { path: "a.txt" } };
  const model = await startStrictModel(
    (_, count) => (count === answers ? { text: "Done." } : { text: `Step ${count}.`, calls: [read] }),
    1_000_000,
  );
  const harness = await startHarness({ baseUrl: model.baseUrl, api });
  try {
    writeFileSync(join(harness.folder, "a.txt"), "x".repeat(characters));
    await harness.next("ready");
    await harness.request("prompt", { message: "Read." });
    await harness.next("agent_end");
    if (model.requests.length !== answers + 1) throw new Error(`it ended early: ${model.refused}`);
    return model.requests;
  } finally {
    await harness.close();
    await model.close();
  }
}

const bash = {
  type: "function",
  name: "bash",
  strict: false,
  parameters: { type: "object", properties: { command: { type: "string" } }, required: ["command"] },
};
