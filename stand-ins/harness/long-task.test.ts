import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { JsonRecord } from "../../src/shared/text/json-values.ts";
import { type StrictAnswer, type StrictRequest, startStrictModel } from "./strict-model.fixture.ts";
import { startHarness } from "./test-harness.ts";

const PNG =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
const PROVIDERS = ["anthropic-messages", "openai-completions", "openai-responses"];
const TURNS = 12;
const ANSWERS = 25;

const toolNamed = (raw: string, beginning: string) =>
  new RegExp(`"name":"(${beginning}[^"]*)"`).exec(raw)?.[1] ?? "";

/** Answers with all kinds of content that a strict server might refuse later in the conversation. */
function play({ raw }: StrictRequest, place: { turn: number; answer: number }): StrictAnswer | number {
  if (raw.includes("will be shortened now")) return { text: "<summary>Much was read.</summary>" };
  const read = (...paths: string[]) => ({
    calls: paths.map((path, index) => ({ id: `read_${index}`, name: "read", args: { path } })),
  });
  const { turn } = place;
  const answer = place.answer++;
  if (answer === ANSWERS) {
    // In every second turn the person must stop a server that doesn't answer, or a command.
    const text = `End of ${turn}.`;
    if (turn % 2 === 0) return { text };
    if (turn % 4 === 1) return { text, ends: "never" };
    const command = { id: "run_0", name: "bash", args: { command: "sleep 9" } };
    return { thought: "Hm.", text, calls: [command, ...read("long.txt").calls] };
  }
  switch (answer % 10) {
    case 0:
      return { thought: "First all of it.", ...read("long.txt", "photo.txt", "empty.txt") };
    case 3:
      return { text: "I look", ends: "broken" };
    case 1:
      return { calls: [{ id: "0", name: "read file!", args: {} }, ...read("smiles.txt").calls] };
    case 2:
      return { calls: [{ id: "0", name: toolNamed(raw, "mcp__notes"), args: {} }] };
    case 5:
      return { thought: "Hm.", text: " ", ...read("no.txt") };
    case 7:
      return 503;
    default:
      return { thought: "On.", text: `Step ${answer}.`, ...read("long.txt") };
  }
}

test("no request of a long task is refused, whatever happened before it", { timeout: 120_000 }, async () => {
  const place = { turn: 0, answer: 0 };
  const model = await startStrictModel((request) => play(request, place));
  const harness = await startHarness({ baseUrl: model.baseUrl, approvalMode: "yolo" });
  try {
    await harness.next("ready");
    const put = (name: string, content: string | Buffer) =>
      writeFileSync(join(harness.folder, name), content);
    put("long.txt", `${"z".repeat(60)}\n`.repeat(200));
    put("photo.txt", Buffer.from(PNG, "base64"));
    put("empty.txt", "");
    put("smiles.txt", `x${"😀".repeat(40_000)}`);
    const parameters = { type: "object", anyOf: [{ required: ["a"] }, { required: ["b"] }] };
    const tool = {
      name: `mcp__notes_${"add".repeat(30)}`,
      label: "Notes",
      loadMode: "full",
      description: "",
      parameters,
    };
    await harness.request("set_host_tools", { tools: [tool] });
    const answerCalls = async () => {
      for (;;) {
        const { id, toolName } = await harness.next("host_tool_call");
        harness.send({
          type: "host_tool_result",
          id,
          result: { content: [{ type: "text", text: toolName }] },
        });
      }
    };
    answerCalls().catch(() => {});
    for (; place.turn < TURNS; place.turn++) {
      place.answer = 0;
      const provider = PROVIDERS[place.turn % PROVIDERS.length];
      const modelId = place.turn % 5 === 4 ? "other" : "practice";
      await harness.request("set_model", { provider, modelId });
      await harness.request("prompt", { message: "Go on; never touch prod.db." });
      if (place.turn % 2 === 1) {
        const isLast = (frame: JsonRecord) => JSON.stringify(frame).includes(`End of ${place.turn}.`);
        const isRefused = () => model.refused.length > 0;
        await Promise.race([harness.next("message_update", isLast), harness.next("message_end", isRefused)]);
        await sleep(30);
        await harness.request("abort");
      }
      await harness.next("agent_end");
      expect(model.refused).toEqual([]);
    }
    expect(model.requests.length).toBeGreaterThan(TURNS * ANSWERS);
    expect(model.requests.at(-1)?.raw).toContain("never touch prod.db");
    expect(harness.frames.some(({ toolName }) => toolName === tool.name)).toBe(true);
    expect(harness.frames.some(({ type }) => type === "auto_compaction_end")).toBe(true);
  } finally {
    await harness.close();
    await model.close();
  }
});

test.each(PROVIDERS)(
  "an answer that says nothing is asked for again, a refusal is told (%s)",
  async (api) => {
    const answers: StrictAnswer[] = [{ thought: "Hm." }, { text: "Hello." }, { text: "I", ends: "refused" }];
    const model = await startStrictModel((_, count) => answers[count] ?? 500);
    const harness = await startHarness({ baseUrl: model.baseUrl, api });
    try {
      await harness.next("ready");
      const ends = [];
      for (const message of ["Hi, what is this?", "And that?"]) {
        await harness.request("prompt", { message });
        await harness.next("agent_end");
        ends.push(harness.frames.findLast(({ type }) => type === "message_end")?.message);
      }
      expect(ends).toMatchObject([
        { stopReason: "stop", content: [{ text: "Hello." }] },
        { stopReason: "error", errorMessage: "The model refused to answer this." },
      ]);
    } finally {
      await harness.close();
      await model.close();
    }
  },
);
