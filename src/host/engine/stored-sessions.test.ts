/*
 * Runs a host over stored sessions while something they rest on is moved, emptied, interrupted or
 * changed, and checks what the timeline and the next start make of it. Each test opens a host of
 * its own and closes it afterwards. Several begin with `stored`, which finishes a turn and
 * restarts the host, so that they meet the session as a new host finds it. The others interrupt a
 * live turn, or need an agent that is already running.
 */
import { existsSync, readFileSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  customHarnessModelIds,
  readHarnessProviderRegistry,
  saveHarnessProvider,
} from "../models/custom-providers.ts";
import { listModelChoices } from "../models/gateway-models.ts";
import { listRecentDirs } from "../sessions/recent-folders.ts";
import { getEntry } from "../sessions/registry-store.ts";
import { recentDirsFile } from "../state/state-directory.ts";
import { RealHost } from "./real-host.fixture.ts";

// Stored sessions whose folder, file, model or host has changed meanwhile.

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

/**
 * Waits for the turn's end before the restart: otherwise the session would be an interrupted one,
 * which other tests here cover.
 */
async function stored(model?: string): Promise<string> {
  const { sessionId } = await host.agent.start({ ...host.turn("hello"), ...(model && { model }) });
  await host.next("done");
  await host.restart();
  return sessionId;
}

test("looking at a session while its conversation is away leaves it alone", async () => {
  const id = await stored();
  const file = String(getEntry(id)?.raw?.ompSessionFile);
  // Moved rather than deleted, so that the same file can come back below and show that the failed
  // look changed nothing.
  renameSync(file, `${file}.away`);
  expect(await host.agent.timeline(id)).toMatchObject({
    historyUnavailable: true,
    historyProblem: expect.stringContaining("The conversation's file was not found."),
  });
  renameSync(`${file}.away`, file);
  expect((await host.agent.timeline(id)).entries).not.toEqual([]);
});

test("a first request comes back when a power failure has emptied its conversation", async () => {
  const id = await stored();
  // The request now stands only in the turn record, as `unsent`, while the conversation's file is
  // emptied. The timeline has to give the text back from there, with no entries beside it.
  writeFileSync(
    join(host.root, "store/turns", `${id}.jsonl`),
    '{"turn":0,"mode":"build","unsent":"hello"}\n',
  );
  writeFileSync(String(getEntry(id)?.raw?.ompSessionFile), "");
  expect(await host.agent.timeline(id)).toMatchObject({ entries: [], unsent: [{ text: "hello" }] });
  await host.agent.start({ ...host.turn("hello"), sessionId: id });
  await host.next("done");
});

test("what the agent was writing when the host was killed is there again, once", async () => {
  // The first pause sets the two texts apart, and the last one keeps the turn open, so that the
  // crash falls in the middle of it.
  host.script("long", [{ say: "It begins" }, { wait: 3500 }, { say: " and goes on" }, { wait: 60_000 }]);
  const { sessionId } = await host.agent.start(host.turn("[[play:long]]"));
  const records = join(host.root, "store/turns", `${sessionId}.jsonl`);
  const noted = () => readFileSync(records, "utf8");
  // Waits for the file and not for an event: a text that was only announced could still be lost
  // with the host.
  await expect.poll(noted, { timeout: 15_000 }).toContain(" and goes on");
  await host.crash();
  // The second pass reads after one more restart, which may neither lose the two texts nor add
  // them again.
  for (let start = 0; start < 2; start++) {
    const { entries } = await host.agent.timeline(sessionId);
    const answers = entries.flatMap((item) => (item.kind === "assistant" ? [[item.text, item.cutOff]] : []));
    expect(answers).toEqual([
      ["It begins", true],
      [" and goes on", true],
    ]);
    await host.restart();
  }
});

test("what the agent had not got when the workbench was closed is there again", async () => {
  const id = await stored();
  // The host ends while the agent starts, and when the prompt is about to be sent.
  const starting = host.agent.start({ ...host.turn("and this", 1), sessionId: id }).catch(() => undefined);
  // Lets the start get under way without waiting for its end, so that the restart interrupts it.
  await new Promise((resolve) => setImmediate(resolve));
  await host.restart();
  // The rejection is caught where the start was made, so this only waits until that call has
  // settled.
  await starting;
  expect((await host.agent.timeline(id)).unsent).toMatchObject([{ text: "and this" }]);
  // The page may have ended before it had stored the text.
  await host.restart();
  expect((await host.agent.timeline(id)).unsent).toMatchObject([{ text: "and this" }]);
  // The same turn index with another text: the new request must replace the one that was left
  // over, not join it. The array has to match in length too, so a second unsent text would fail
  // the check.
  await host.agent.start({ ...host.turn("and that", 1), sessionId: id });
  await host.restart();
  expect((await host.agent.timeline(id)).unsent).toMatchObject([{ text: "and that" }]);
});

test.each([
  ["the workbench was closed", () => host.restart()],
  ["the agent was stopped", (id: string) => host.agent.cancel(id)],
])("a command that still waited for approval when %s wasn't refused by anybody", async (_, end) => {
  const { sessionId } = await host.agent.start({
    ...host.turn("run `rm -rf old`"),
    permissionMode: "always-ask",
  });
  // The turn must end while the question is still open, so the test waits until it has been asked.
  await host.next("permission-asked");
  await end(sessionId);
  const { entries } = await host.agent.timeline(sessionId);
  const calls = entries.flatMap((entry) => (entry.kind === "tool" ? [entry.tool] : []));
  // Exactly one call is expected. The person never answered, so it must not look as if they had
  // said no.
  expect(calls).toEqual([expect.not.objectContaining({ refused: true })]);
});

test("without its folder a conversation can be read, and a start names the folder", async () => {
  const id = await stored();
  renameSync(host.cwd, `${host.cwd}-moved`);
  expect((await host.agent.timeline(id)).entries).not.toEqual([]);
  // The message has to contain the folder's path, both for a session that goes on and for a new
  // one.
  await expect(host.agent.start({ ...host.turn("more", 1), sessionId: id })).rejects.toThrow(host.cwd);
  await expect(host.agent.start(host.turn("another"))).rejects.toThrow(host.cwd);
});

test("a conversation with a model of one's own provider can be read", async () => {
  // The provider points to the test's own gateway, so that the turn in `stored` gets an answer.
  saveHarnessProvider({
    ...{ name: "Own", baseUrl: host.gateway.baseUrl, api: "openai-responses", apiKey: "practice-key" },
    ...{ clearApiKey: false, models: [{ id: "own", name: "", contextWindow: 100_000, maxTokens: 1000 }] },
  });
  // The registry derives the id that a session uses, so it is read from there and not written out
  // as "own".
  const id = await stored(customHarnessModelIds(readHarnessProviderRegistry())[0]);
  expect((await host.agent.timeline(id)).entries).not.toEqual([]);
});

test("deleting a session leaves conversations that no list names", async () => {
  const id = await stored();
  const file = String(getEntry(id)?.raw?.ompSessionFile);
  // Two hours back (7200 seconds), so that the file can't owe its survival to being new.
  utimesSync(file, Date.now() / 1000 - 7200, Date.now() / 1000 - 7200);
  const list = join(host.root, "store/sessions.json");
  // With the list moved away, nothing names the first conversation any more. Closing another
  // session must not take that for a reason to delete its file.
  renameSync(list, `${list}.broken`);
  await host.agent.close(await stored());
  expect(existsSync(file)).toBe(true);
});

test("a model that is on offer only since the agent started answers all the same, and then the usual one", async () => {
  // The agent has to be running before the offer changes, so this test can't begin with `stored`,
  // which restarts the host.
  const { sessionId: id } = await host.agent.start(host.turn("hello"));
  await host.next("done");
  // The models offered so far stay in the new list, so that the only change is the one that is
  // added.
  const ids = [...(await listModelChoices()).map((model) => model.id), "practice-large"];
  const data = ids.map((model) => ({ id: model, object: "model", model_type: "llm" }));
  host.gateway.play({ route: "/models", body: { data } });
  await listModelChoices(true);
  // Looks at the model in the last request that reached the gateway, not at the session's setting,
  // since the setting could change without the agent following it.
  const answersWith = async (model: string, turnIndex: number) => {
    host.agent.setModel(id, model);
    await host.agent.start({ ...host.turn("again", turnIndex), sessionId: id });
    await host.next("done");
    const asked = host.gateway.requests.filter(({ path }) => path.endsWith("/responses"));
    return JSON.parse(asked.at(-1)?.body.toString() ?? "").model;
  };
  expect(await answersWith("practice-large", 1)).toBe("practice-large");
  expect(await answersWith("", 2)).toBe("practice");
});

test("the runs of schedules leave the person's list of folders alone", async () => {
  await host.agent.start({ ...host.turn("good night"), scheduledRunId: "r1" });
  await host.next("done");
  // Checked before the ordinary turn, which does write the file. That second half shows that the
  // list works and that the scheduled run was really left out.
  expect(existsSync(recentDirsFile())).toBe(false);
  await host.agent.start(host.turn("good morning"));
  await host.next("done");
  expect(await listRecentDirs()).toEqual([host.cwd]);
});

/**
 * A bare delta without an end, so the text is still open when the host goes down.
 */
const half = { type: "text_delta", contentIndex: 0, delta: "The first half" };

test.each([
  ["a text", { frame: { type: "message_update", assistantMessageEvent: half } }],
  ["what follows a text", { say: "The first half" }],
])("while the agent writes %s, its words survive that the workbench is closed", async (_, step) => {
  host.script("long", [step, { wait: 60_000 }]);
  const { sessionId } = await host.agent.start(host.turn("explain [[play:long]]"));
  // A `say` step yields a whole message, the bare frame only a delta. Waiting for the wrong one
  // would never end.
  await host.next("say" in step ? "assistant-message" : "assistant-delta");
  await host.restart();
  const { entries } = await host.agent.timeline(sessionId);
  // Two entries and no more: the words must not come back twice.
  expect(entries).toMatchObject([{ kind: "user" }, { kind: "assistant", text: "The first half" }]);
});
