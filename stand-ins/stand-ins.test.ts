/*
 * Drives one whole agent turn, from a plain-worded prompt to the final answer, once for each of
 * two API styles. The test points a harness at a freshly started gateway and follows the frames it
 * emits. Both sit in shared state, so the hook after each test can close them even if an
 * expectation failed midway.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { type Gateway, startGateway } from "./gateway/gateway.ts";
import { startHarness, type TestHarness } from "./harness/test-harness.ts";

const running: { gateway?: Gateway; harness?: TestHarness } = {};

afterEach(async () => {
  await running.harness?.close();
  const complaints = running.gateway?.complaints ?? [];
  await running.gateway?.close();
  // Checked last, since a failure here throws and would otherwise skip the closing.
  expect(complaints).toEqual([]);
});

test.each(["openai-responses", "openai-completions"])(
  "asked in plain words, the agent reads, edits and runs a command (%s)",
  async (api) => {
    const gateway = await startGateway();
    running.gateway = gateway;
    const harness = await startHarness({ baseUrl: gateway.baseUrl, api });
    running.harness = harness;
    // With "blue" on two lines, an edit that replaces just the first one fails the test.
    writeFileSync(join(harness.folder, "notes.txt"), "a blue house\na blue door\n");
    await harness.next("ready");

    const message =
      "Please read notes.txt, replace blue with green in notes.txt and then run `cat notes.txt`";
    expect(await harness.request("prompt", { message })).toMatchObject({ data: { agentInvoked: true } });
    const ask = await harness.next("extension_ui_request");
    expect(ask).toMatchObject({ title: "Allow tool bash?", message: "Command: cat notes.txt" });
    harness.send({ type: "extension_ui_response", id: ask.id, confirmed: true });
    await harness.next("agent_end");

    expect(readFileSync(join(harness.folder, "notes.txt"), "utf8")).toBe("a green house\na green door\n");
    const ended = harness.frames.filter(({ type }) => type === "tool_execution_end");
    // Exact equality also catches a repeated, missing or reordered tool call.
    expect(ended.map(({ toolName, isError }) => [toolName, isError])).toEqual([
      ["read", false],
      ["edit", false],
      ["bash", false],
    ]);
    expect(ended[2]).toMatchObject({ result: { content: [{ text: "a green house\na green door\n" }] } });
    // Without such a frame, `last` is undefined and the expectation below fails.
    const { message: last } = harness.frames.findLast(({ type }) => type === "message_end") ?? {};
    expect(last).toMatchObject({
      stopReason: "stop",
      content: [{ text: expect.stringContaining("a green door") }],
    });
  },
);
