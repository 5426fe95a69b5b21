import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { startGateway } from "../../../../stand-ins/gateway/gateway.ts";
import { harnessExecutable } from "../../../../stand-ins/harness/executable.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { writeJson } from "../../state/json-file.ts";
import { settingsFile } from "../../state/state-directory.ts";
import { stopShim } from "../gateway-shim/shim-server.ts";
import { toTimeline } from "../history/timeline.ts";
import { replayUsage } from "../history/usage.ts";
import { HarnessProcess } from "./child-channel.ts";
import type { HarnessEventFrame } from "./harness-child.ts";
import { prepareHarnessSpawn } from "./preparation/prepare-spawn.ts";
import { writeSystemPromptFile } from "./preparation/runtime-directory.ts";
import { questionFromRequest, uiResponse } from "./question-frames.ts";

const closing: (() => unknown)[] = [];
afterEach(async () => {
  stopShim();
  // Last opened, first closed: the child is killed before the gateway that it talks to goes away.
  // `splice(0)` also empties the list, so the next test doesn't close these again.
  for (const close of closing.splice(0).reverse()) await close();
  vi.unstubAllEnvs();
});

/** A child in a folder with `notes.txt`, prepared as for a new session. */
async function startSession() {
  const gateway = await startGateway();
  // Registered at once, so that the gateway is closed even if a later step of the setup throws.
  closing.push(() => gateway.close());
  const folder = temporaryFolder();
  writeFileSync(join(folder, "notes.txt"), "a blue house\n");
  vi.stubEnv("VORQ_STORE_ROOT", join(temporaryFolder(), "state"));
  // `resolveBinary` reads this variable at every start, so it must be set before the spawn is
  // prepared.
  vi.stubEnv("VORQ_HARNESS_BIN", await harnessExecutable());
  writeJson(settingsFile(), { baseUrl: gateway.baseUrl, apiKey: "practice" });

  const prepared = await prepareHarnessSpawn("practice", { cwd: folder, permissionMode: "auto" });
  const frames: HarnessEventFrame[] = [];
  const child = await HarnessProcess.start(
    folder,
    "build",
    "auto",
    writeSystemPromptFile({ ...prepared, connectorsDir: "" }, "Be brief."),
    (frame) => frames.push(frame),
    () => undefined,
  );
  closing.push(() => child.kill());
  // Searches all frames received so far, so one that came before the call is still found. It finds
  // the first of its type each time: a second wait for the same type would return the old frame.
  const next = (type: string) =>
    vi.waitUntil(() => frames.find((frame) => frame.type === type), { timeout: 10_000, interval: 5 });
  const history = async () => {
    const { messages } = await child.request("get_messages_page", { limit: 200 });
    return messages as unknown[];
  };
  return { gateway, child, next, history };
}

test("from nothing to the first answer, and back as a timeline", async () => {
  const { gateway, child, next, history } = await startSession();
  const tool = {
    name: "note",
    label: "Note",
    loadMode: "full",
    description: "Takes a note.",
    parameters: {},
  };
  await child.request("set_host_tools", { tools: [tool] });
  const state = await child.request("get_state");
  expect((state.dumpTools as JsonRecord[]).map(({ name }) => name)).toContain("note");

  const message = "Please read notes.txt and then run `cat notes.txt`";
  await child.request("prompt", { message });
  // The turn stops here until the question is answered, so waiting for `agent_end` first would
  // time out.
  const ask = await next("extension_ui_request");
  const card = questionFromRequest(ask, "confirm", "session");
  if (!card) throw new Error("no card");
  child.send(uiResponse("confirm", card, [[card.questions[0]?.options[0]?.label ?? ""]]));
  await next("agent_end");

  const messages = await history();
  // The array must match in length too: exactly these four items, with no extra item for the
  // question.
  expect(toTimeline(messages)).toMatchObject([
    { kind: "user", text: message, turnIndex: 0 },
    { kind: "tool", tool: { name: "read", output: expect.stringContaining("a blue house"), isError: false } },
    { kind: "tool", tool: { name: "bash", output: "a blue house\n", isError: false } },
    { kind: "assistant", text: expect.stringContaining("a blue house") },
  ]);
  expect(replayUsage(messages, "practice")?.totalTokens).toBeGreaterThan(0);
  expect(gateway.complaints).toEqual([]);
});

test("an answer with the gateway's faults is one that the harness can read", async () => {
  const { gateway, child, next, history } = await startSession();
  const item = { type: "function_call", call_id: "call", name: "read", arguments: '{"path":"notes.txt"}' };
  const response = { id: "r", model: "practice", output: [] };
  const place = { output_index: 0, item_id: "call" };
  // `response.created` comes twice, and the arguments arrive before any event has introduced their
  // call. The whole item appears only in `response.completed`.
  const events: JsonRecord[] = [
    { type: "response.created", response },
    { type: "response.created", response },
    { type: "response.function_call_arguments.delta", ...place, delta: item.arguments },
    { type: "response.function_call_arguments.done", ...place, name: "read", arguments: item.arguments },
    { type: "response.completed", response: { ...response, status: "completed", output: [item] } },
  ];
  gateway.play({
    route: "/responses",
    events: events.map((event, index) => ({ ...event, sequence_number: index })),
  });
  await child.request("prompt", { message: "What do my notes say?" });
  await next("agent_end");
  // Item 0 is the person's message, so item 1 is the tool call. Its output shows that the call
  // really ran with the path from the arguments.
  expect(toTimeline(await history())[1]).toMatchObject({
    tool: { callId: "call", name: "read", output: expect.stringContaining("a blue house") },
  });
});
