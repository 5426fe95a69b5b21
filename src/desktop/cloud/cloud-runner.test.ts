import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import type { AgentSink } from "../../host/runners/session-runner.ts";
import { ToldElsewhere } from "../../host/runners/told-elsewhere.ts";
import { getEntry, readRegistry, saveRegistry } from "../../host/sessions/registry-store.ts";
import { saveDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import { askAgent } from "./agent-client.ts";
import { cloneCloudRepository, cloudRepositories, createCloudSession } from "./cloud-sessions.ts";
import { suspendSandboxSession } from "./sandbox-sessions.ts";
import { createPullRequest } from "./session-repositories.ts";
import { CloudRunner } from "./sessions/cloud-runner.ts";
import { sealTexts, showPart } from "./sessions/parts.ts";
import { cloudSession, noteAuthor } from "./sessions/session-state.ts";

let gateway: Gateway;
let events: AgentEvent[];
let harness: CloudRunner;
let sessionId: string;
let waits: number[];

const sink: AgentSink = {
  event: (_, event) => void events.push(event),
  sessionEvent: (_, event) => void events.push(event),
  adopted: () => {},
  sessionsChanged: () => {},
};

beforeEach(async () => {
  setLanguage("en");
  temporaryStore();
  gateway = await startGateway({ pace: 5 });
  saveDesktopSettings({ baseUrl: gateway.baseUrl, apiKey: "practice", model: "practice" });
  events = [];
  waits = [];
  harness = newHarness();
  ({ sessionId } = await createCloudSession());
});
afterEach(async () => {
  harness.dispose();
  await gateway.close();
  setLanguage("pt-BR");
  expect(gateway.complaints).toEqual([]);
});

/** A harness that does not wait between two connections, but notes how long it would. */
const newHarness = () =>
  new CloudRunner(sink, async (ms) => {
    waits.push(ms);
  });
const start = (prompt: string) =>
  harness.start({ draftId: sessionId, turnId: "t", cwd: "", prompt, sessionId });
const of = (type: AgentEvent["type"]) => events.filter((event) => event.type === type);
const statuses = () => events.flatMap((event) => (event.type === "status" ? event.status : []));
const ended = (times = 1) => expect.poll(() => of("done").length, { timeout: 5000 }).toBe(times);
/** The texts as a page has them at the end. */
function shown(): string[] {
  const texts = new Map<string | undefined, string>();
  for (const event of events) {
    if (event.type === "assistant-delta")
      texts.set(event.partId, (texts.get(event.partId) ?? "") + event.text);
    if (event.type === "assistant-message") texts.set(event.partId, event.text);
  }
  return [...texts.values()];
}
const prompts = () => gateway.requests.filter(({ path }) => path.endsWith("/prompt_async")).length;
/** Lets the service send these events of the agent; the connection then stays open. */
const say = (...played: JsonRecord[]) =>
  gateway.play({
    route: "/event",
    events: played.map((event) => `data: ${JSON.stringify(event)}\r\n`),
    endless: true,
  });
const part = (text: string, id = "p", messageID = "m") => ({
  type: "message.part.updated",
  properties: { part: { id, messageID, type: "text", text } },
});
const idle = { type: "session.idle" };

test("from a repository to a pull request, and read again by another start", async () => {
  const cloned = await cloneCloudRepository(sessionId, { repositoryId: 101, ref: null });
  expect(cloned).toMatchObject({
    ok: true,
    manifest: { repositories: [{ checkoutPath: "/workspace/loja" }] },
  });
  await start("create loja/notes.txt with an idea");
  await ended();
  expect(statuses().at(-1)).toBe("done");
  expect(of("tool-end")).toMatchObject([{ name: "write", isError: false }]);
  expect(getEntry(sessionId)).toMatchObject({ title: "create loja/notes.txt with an idea" });

  // An unused computer is suspended after a while.
  await suspendSandboxSession(sessionId);
  const url = await createPullRequest(sessionId, 101);
  const read = await cloudRepositories(sessionId);
  const branch = `feat/session-${sessionId}-101`;
  expect(read).toMatchObject({
    manifest: { repositories: [{ pullRequest: { url, headBranch: branch }, lastPush: { branch } }] },
  });

  harness.dispose();
  harness = newHarness();
  const { entries, usage } = await harness.timeline(sessionId);
  expect(entries.map(({ kind }) => kind)).toEqual(["user", "tool", "assistant"]);
  expect(entries[0]).toMatchObject({ text: "create loja/notes.txt with an idea", turnIndex: 0 });
  expect(usage?.totalTokens).toBeGreaterThan(0);
});

test("a connection lost in the middle of a turn loses nothing, and no prompt goes out twice", async () => {
  gateway.play({ route: "/event", cutAfterEvents: 9 });
  await start("how are you");
  await ended();
  const { entries } = await harness.timeline(sessionId);
  const said = entries.flatMap((entry) => (entry.kind === "assistant" ? entry.text : []));
  expect(shown()).toEqual(said);
  expect(prompts()).toBe(1);
  expect(waits).toEqual([2000]);
  // Missed steps would appear after later ones, so the page is told to read the timeline again.
  expect(of("timeline-invalidated")).toHaveLength(1);
});

test("an end that the stream has missed is told as soon as the agent can be asked", async () => {
  harness.dispose();
  harness = new CloudRunner(sink, () => new Promise((done) => setTimeout(done, 700)));
  gateway.play({ route: "/event", cutAfterEvents: 9 });
  gateway.play({ route: "/session/status", status: 503 });
  await start("how are you");
  await ended();
  expect(statuses().at(-1)).toBe("done");
});

test("a turn that outlives this program is told of after the next start", async () => {
  await start("how are you");
  const since = getEntry(sessionId)?.updatedAt;
  harness.dispose();
  events.length = 0;
  harness = newHarness();
  await expect.poll(() => of("status")).toEqual([{ type: "status", status: "running", since }]);
  await ended();
  expect(statuses().at(-1)).toBe("done");
  harness.dispose();
  harness = newHarness();
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(statuses()).toHaveLength(2);
});

test("a turn whose computer was deleted since the last start has failed", async () => {
  await start("how are you");
  harness.dispose();
  events.length = 0;
  gateway.play({ route: "/event", times: 3, status: 404, body: { detail: "no such session" } });
  harness = newHarness();
  await ended();
  expect(statuses()).toEqual(["running", "error"]);
  expect(of("error")).toMatchObject([{ message: "The server answered 404: no such session" }]);
});

test("what happened while the computer slept is heard when it wakes", async () => {
  // The connection looks alive, and nothing comes any more.
  gateway.play({ route: "/event", events: [":\n"], endless: true });
  await start("how are you");
  const works = async () => JSON.stringify(await askAgent(sessionId, "/session/status")) !== "{}";
  await vi.waitUntil(async () => !(await works()));
  expect(of("done")).toEqual([]);
  harness.listenAnew();
  await ended();
  expect(shown()).toEqual([expect.stringMatching(/providers\.$/)]);
});

test("a stopped turn ends at once, and the next one begins", async () => {
  await start("how are you");
  await expect.poll(() => of("assistant-delta").length).toBeGreaterThan(0);
  const stopping = harness.cancel(sessionId);
  expect(statuses().at(-1)).toBe("cancelled");
  events.length = 0;
  await start("search for price");
  await stopping;
  await ended();
  expect([statuses().at(-1), of("error")]).toEqual(["done", []]);
});

test("the late end of an earlier turn does not end the one that works", async () => {
  const ends = Array.from({ length: 60 }, () => `data: ${JSON.stringify(idle)}\n`);
  gateway.play({ route: "/event", events: ends, waitPiece: 15, endless: true });
  await start("how are you");
  await ended();
  expect(shown()).toEqual([expect.stringMatching(/providers\.$/)]);
});

test("a failure that is told before the prompt's answer has come ends the turn", async () => {
  const failed = { type: "session.error", properties: { error: { data: { message: "No such model" } } } };
  gateway.play({ route: "/prompt_async", status: 204, body: "", waitHead: 400 });
  const events = Array.from({ length: 5 }, () => `data: ${JSON.stringify(failed)}\n`);
  gateway.play({ route: "/event", events, waitPiece: 50, endless: true });
  await start("how are you");
  await ended();
  expect(statuses()).toEqual(["running", "error"]);
});

test("a turn ends with the agent's word when its status can't be read", async () => {
  gateway.play({ route: "/prompt_async", status: 204, body: "" });
  gateway.play({ route: "/session/status", status: 500, times: 100 });
  const ends = Array.from({ length: 40 }, () => `data: ${JSON.stringify(idle)}\n`);
  gateway.play({ route: "/event", events: ends, waitPiece: 15, endless: true });
  await start("how are you");
  await ended();
  expect(statuses()).toEqual(["running", "done"]);
});

test("a stop while the prompt is being prepared keeps it from the agent", async () => {
  // A computer that wakes takes its time, and the person need not wait for it.
  gateway.play({ route: "/session", waitHead: 300 });
  const starting = expect(start("how are you")).rejects.toThrow("The request was stopped.");
  await harness.cancel(sessionId);
  await starting;
  expect(events.map(({ type }) => type)).toEqual(["status", "done"]);
  expect([prompts(), ...statuses()]).toEqual([0, "cancelled"]);

  // A prompt for the running turn is stopped together with it.
  gateway.play({ route: "/event", events: [], endless: true });
  await start("how are you");
  const added = harness.steer(sessionId, "and the time");
  await harness.cancel(sessionId);
  expect([await added, prompts()]).toEqual([{ accepted: false }, 1]);
});

test("a message that does not reach a working agent leaves its turn alone", async () => {
  await start("how are you");
  await expect.poll(() => of("assistant-delta").length).toBeGreaterThan(0);
  gateway.play({ route: "/prompt_async", status: 503, body: {} });
  await expect(harness.steer(sessionId, "and the time")).rejects.toThrow("The server answered 503.");
  expect([of("error"), of("done")]).toEqual([[], []]);
  await ended();
  expect(statuses().at(-1)).toBe("done");
});

test("messages that all fail leave no turn behind", async () => {
  gateway.play({ route: "/event", events: [], endless: true });
  gateway.play({ route: "/prompt_async", status: 503, body: {}, waitHead: 1000, times: 2 });
  const first = start("how are you");
  await expect.poll(prompts).toBe(1);
  const added = harness.steer(sessionId, "and the time");
  const results = await Promise.allSettled([first, added]);
  expect(results.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  expect(harness.activeSessions(readRegistry())).toEqual(new Set());
  expect([statuses().at(-1), of("done").length]).toEqual(["error", 1]);
});

test("a stop that overtakes its prompt is told to the agent again", async () => {
  const aborts = () => gateway.requests.filter(({ path }) => path.endsWith("/abort")).length;
  gateway.play({ route: "/prompt_async", status: 204, body: "", waitHead: 200 });
  const starting = start("how are you");
  await expect.poll(prompts).toBe(1);
  await harness.cancel(sessionId);
  expect(aborts()).toBe(1);
  expect(await starting).toMatchObject({ accepted: false });
  expect(aborts()).toBe(2);
});

test("a turn that begins after it was stopped stays stopped", async () => {
  const busy = { type: "session.status", properties: { status: { type: "busy" } } };
  const events = [busy, idle].map((event) => `data: ${JSON.stringify(event)}\n`);
  gateway.play({ route: "/event", events: [":\n", ...events], waitPiece: 300, endless: true });
  gateway.play({ route: "/prompt_async", status: 204, body: "" });
  await start("how are you");
  await harness.cancel(sessionId);
  await expect.poll(() => harness.activeSessions(readRegistry()).size).toBe(0);
  expect(statuses()).toEqual(["running", "cancelled"]);
});

test("texts that grow, change and come again; only those of the agent and of this conversation", async () => {
  const other = { ...part("x"), properties: { ...part("x").properties, sessionID: "other" } };
  const mine = { type: "message.updated", properties: { info: { id: "u", role: "user" } } };
  say(mine, part("mine", "q", "u"), other, part("Hel"), part("Hello"), part("Hello"), part("Help"));
  await harness.timeline(sessionId);
  await expect.poll(() => events.length).toBe(3);
  expect(events).toEqual([
    { type: "assistant-delta", partId: "p", text: "Hel" },
    { type: "assistant-delta", partId: "p", text: "lo" },
    { type: "assistant-message", partId: "p", text: "Help" },
  ]);
});

test("an answer of thousands of texts that the stream has missed holds up nobody", async () => {
  const partAt = (at: number) => part(`missed ${at}`, `p${at}`).properties.part;
  const parts = Array.from({ length: 5000 }, (_, at) => partAt(at));
  const info = { id: "m", role: "assistant" };
  gateway.play({ route: "/message", body: [{ info, parts }] });
  const told = () => events.filter((event) => "text" in event && event.text.startsWith("missed")).length;
  const seen = new Set<number>();
  const others = setInterval(() => seen.add(told()), 1);
  await start("how are you");
  await ended();
  clearInterval(others);
  expect(told()).toBe(5000);
  expect([...seen].some((count) => count > 0 && count < 5000)).toBe(true);
});

test("an agent that begins and ends turns without pause has one of them read at a time", async () => {
  const busy = { type: "session.status", properties: { status: { type: "busy" } } };
  const readings = () => gateway.requests.filter(({ path }) => path.endsWith("/message")).length;
  await start("how are you");
  await ended();
  harness.dispose();
  harness = newHarness();
  events.length = 0;
  say(...Array.from({ length: 20 }, () => [busy, idle]).flat());
  await harness.timeline(sessionId);
  gateway.play({ route: "/message", body: [], waitHead: 500 });
  const before = readings();
  await new Promise((resolve) => setTimeout(resolve, 250));
  expect(readings()).toBeLessThan(before + 5);
  await ended(20);
});

test("an agent that begins and ends turns without pause is not written down each time", async () => {
  const busy = { type: "session.status", properties: { status: { type: "busy" } } };
  await start("how are you");
  await ended();
  const written = vi.spyOn(sink, "sessionsChanged");
  gateway.play({ route: "/message", body: [], times: 200 });
  say(...Array.from({ length: 200 }, () => [busy, idle]).flat());
  harness.listenAnew();
  await vi.waitFor(() => expect(of("done").length).toBe(201), { timeout: 60_000 });
  expect(written.mock.calls.length).toBeLessThan(150);
  written.mockRestore();
});

test("an agent that tells without end is no longer listened to until the person asks again", async () => {
  await start("how are you");
  await ended();
  const note = vi.spyOn(ToldElsewhere.prototype, "note");
  onTestFinished(() => note.mockRestore());
  note.mockReturnValueOnce(true).mockReturnValueOnce(true).mockReturnValueOnce(false);
  const busy = { type: "session.status", properties: { status: { type: "busy" } } };
  say(busy, part("One"), part("Two", "p2"), part("Three", "p3"));
  harness.listenAnew();
  await ended(2);
  expect(statuses().at(-1)).toBe("error");
  expect(events.at(-3)).toMatchObject({ type: "error", message: expect.stringContaining("more text") });
  expect(shown()).not.toContain("Three");
  await start("how are you");
  await ended(3);
});

test("a call is told once, however often it comes, and with whatever it was called", async () => {
  const call = (callID: string, state: JsonRecord) => ({
    type: "message.part.updated",
    properties: { part: { type: "tool", id: callID, messageID: "m", callID, tool: "bash", state } },
  });
  const done = { status: "completed", input: "{bad", output: "ok" };
  say(call("a", done), call("a", done), call("b", { status: "running" }), call("b", { status: "error" }));
  await harness.timeline(sessionId);
  await expect.poll(() => events.length).toBe(4);
  expect(events).toMatchObject([
    { type: "tool-start", callId: "a", args: { input: "{bad" } },
    { type: "tool-end", callId: "a", output: "ok", isError: false },
    { type: "tool-start", callId: "b", args: {} },
    { type: "tool-end", callId: "b", output: "", isError: true },
  ]);
});

test("a failure is told once, although the service repeats it", async () => {
  const error = { data: { reason: "quota", message: "Too many" } };
  const busy = { type: "session.status", properties: { status: { type: "busy" } } };
  const failed = { type: "session.status", properties: { status: { type: "idle", error } } };
  say(busy, { type: "session.error", properties: { error } }, failed, idle);
  await harness.timeline(sessionId);
  await ended();
  expect(events).toMatchObject([
    { type: "status", status: "running" },
    { type: "error", message: "The agent in the cloud stopped: Too many" },
    { type: "status", status: "error" },
    { type: "done" },
  ]);
});

test("a conversation that is gone is replaced by the latest one, and a prompt follows it there", async () => {
  await start("how are you");
  await ended();
  const known = getEntry(sessionId)?.raw?.vorqCloudInnerSession;
  gateway.play({
    route: "/coding-harness/session",
    body: [
      { id: "old", time: { updated: 1 } },
      { id: "new", time: { updated: 2 } },
    ],
  });
  gateway.play({ route: "/session/new/prompt_async", status: 204, body: "" });
  gateway.play({ route: "/session/new/message", body: [], times: 2 });
  await start("go on");
  expect(getEntry(sessionId)?.raw?.vorqCloudInnerSession).toBe("new");
  expect(known).toMatch(/^ses_/);
});

test("a conversation with an endless name does not get into the list of sessions", async () => {
  gateway.play({ route: "/coding-harness/session", body: [{ id: "x".repeat(1_000_000) }] });
  await expect(start("how are you")).rejects.toThrow("invalid agent conversation list");
  expect(getEntry(sessionId)?.raw?.vorqCloudInnerSession).toBeUndefined();
});

test("a prompt that the agent may have got is not sent again", async () => {
  const detail = { code: "coding_harness_upstream_error", message: "No answer", retryable: true };
  gateway.play({ route: "/prompt_async", status: 502, body: { detail } });
  await expect(start("how are you")).rejects.toThrow("The server answered 502: No answer");
  expect(prompts()).toBe(1);
  expect(statuses().at(-1)).toBe("error");
});

test("a prompt whose answer was lost counts as sent if the agent has it, and is left to the person if nobody knows", async () => {
  gateway.play({ route: "/prompt_async", status: 504 });
  expect(await start("how are you")).toMatchObject({ accepted: true });
  gateway.play({ route: "/prompt_async", status: 504 });
  expect(await harness.steer(sessionId, "how are you")).toEqual({ accepted: true });
  await ended();
  expect([statuses().at(-1), of("error"), prompts()]).toEqual(["done", [], 2]);

  gateway.play({ route: "/event", events: [], endless: true });
  await start("search for price");
  gateway.play({ route: "/prompt_async", status: 504 });
  gateway.play({ route: "/message", status: 504, times: 9 });
  expect(await harness.steer(sessionId, "and the time")).toEqual({ accepted: false });
  expect(of("error")).toMatchObject([{ message: expect.stringContaining("504") }]);
});

test("a computer whose creation was not answered is found", async () => {
  gateway.play({ route: "/sandbox/sessions", status: 504 });
  ({ sessionId } = await createCloudSession());
  expect(await start("how are you")).toMatchObject({ accepted: true });
});

test("a computer that is off ends the turn and is left alone until somebody needs it", async () => {
  await start("how are you");
  await suspendSandboxSession(sessionId);
  await ended();
  const asked = () => gateway.requests.filter(({ path }) => path.endsWith("/event")).length;
  await expect.poll(asked).toBeGreaterThanOrEqual(4);
  const refusals = asked();
  await new Promise((resolve) => setTimeout(resolve, 30));
  expect(asked()).toBe(refusals);
  // Opening the session wakes its computer, once for all who open it.
  await Promise.all([harness.timeline(sessionId), harness.timeline(sessionId)]);
  expect(gateway.requests.filter(({ path }) => path.endsWith("/resume")).length).toBe(1);
});

test("a prompt wakes a computer that was suspended", async () => {
  await start("how are you");
  await ended();
  await suspendSandboxSession(sessionId);
  await start("search for price");
  await ended(2);
  expect(statuses().at(-1)).toBe("done");
});

test("nothing works on for a session that is deleted, and what another window deletes is let go of", async () => {
  await start("how are you");
  expect(harness.activeSessions(readRegistry())).toEqual(new Set([sessionId]));
  saveRegistry({}, [sessionId]);
  expect(harness.activeSessions(readRegistry())).toEqual(new Set());
  await expect(harness.timeline(sessionId)).rejects.toThrow("Session not found.");
  ({ sessionId } = await createCloudSession());
  await start("how are you");
  await harness.close(sessionId);
  expect([getEntry(sessionId), statuses().at(-1)]).toEqual([undefined, "cancelled"]);
  const asked = gateway.requests.map(({ path }) => path.split("/").at(-1));
  expect(asked.slice(-2)).toEqual(["abort", "suspend"]);
});

test("without a model the person is asked for one, and nothing is sent", async () => {
  saveDesktopSettings({ model: "" });
  expect(await start("x")).toEqual({ sessionId, accepted: false });
  expect(events).toMatchObject([
    { message: "Choose a model before sending a message." },
    { status: "error" },
  ]);
});

test("messages without anything to show don't fill the memory, however many the agent names", () => {
  const session = cloudSession({ id: "s", isCurrent: () => true, listChanged() {}, tell() {} });
  noteAuthor(session, "x".repeat(1_000_000), "user");
  for (let nth = 0; nth < 20_000; nth++) noteAuthor(session, `${nth}`, "user");
  const { requests } = session.view;
  expect([requests.size, requests.has("19999")]).toEqual([10_000, true]);
});

test("of thousands of texts, few are left to be told as whole when their turn ends", () => {
  let told: AgentEvent[] = [];
  const tell = (event: AgentEvent) => void told.push(event);
  const session = cloudSession({ id: "s", isCurrent: () => true, listChanged() {}, tell });
  for (let nth = 0; nth < 1000; nth++)
    showPart(session, { type: "text", id: `${nth}`, messageID: "m", text: "a" });
  const before = told.filter(({ type }) => type === "assistant-message");
  told = [];
  sealTexts(session);
  expect([before.length, told.length]).toEqual([950, 50]);
});

test("the computer has to wait while the windows take a huge piece of its answer", () => {
  const session = cloudSession({
    ...{ id: "s", isCurrent: () => true, listChanged() {} },
    tell: () => new Promise(() => {}),
  });
  session.emit({ type: "assistant-delta", partId: "1", text: "word" });
  expect(session.pace.room()).toBeUndefined();
  session.emit({ type: "assistant-delta", partId: "1", text: "x".repeat(5_000_000) });
  expect(session.pace.room()).toBeDefined();
});
