/*
 * Tests the bridge against real store files in a temporary folder, while spies stand in for the
 * agent's work. Before each test the settings and three sessions are written, and startBridge then
 * builds a bridge whose pushes and analytics are recorded. Requests go in through `ask` and runner
 * events through `bridge.event`. The results are read from the answer, the push spy, the arguments
 * of the agent's spies or the recorded analytics.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { attachmentBlock, unwrapAttachmentPrompt } from "../../shared/prompts/attachment-block.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import { type AnalyticsProperties, NOOP_ANALYTICS } from "../analytics/events.ts";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import { OwnTurnError, ScheduledSessionBusyError } from "../runners/turn-errors.ts";
import { writeAttachment } from "../sessions/attachments/attachment-store.ts";
import { deferred } from "../waiting/deferred.ts";
import { Bridge } from "./bridge.ts";
import type { Subsystem } from "./subsystem.ts";

let root: string;
beforeEach(() => {
  root = temporaryStore();
  store("settings.json", { language: "en" });
  mkdirSync(join(root, "shop"));
  // "theirs" has a foreign memory scope, which makes it inaccessible, and "cloud" has a harness
  // that local runs refuse. Only "mine" passes every check.
  store("sessions.json", {
    mine: { cwd: join(root, "shop"), title: "Mine" },
    theirs: { cwd: join(root, "shop"), title: "Theirs", projectMemoryScopeId: "somebody" },
    cloud: { cwd: "/workspace", title: "Cloud", harness: "vorq-cloud" },
  });
});

/**
 * Replaces the whole file, so a test that stores sessions.json again drops the sessions written
 * before it.
 */
const store = (name: string, value: object) => writeFileSync(join(root, name), JSON.stringify(value));

function startBridge(...joined: Subsystem[]) {
  // The fixed answer lets tests see that the bridge hands the result of the push back to the
  // runner, which waits for it.
  const push = vi.fn((_: unknown): unknown => "delivered");
  const recorded: [string, AnalyticsProperties | undefined][] = [];
  // Drops the common prefix, so that tests compare the short event names.
  const capture = (event: string, properties?: AnalyticsProperties) =>
    void recorded.push([event.replace("vrq_code_", ""), properties]);
  const bridge = new Bridge(push, { analytics: { ...NOOP_ANALYTICS, capture }, subsystems: () => joined });
  onTestFinished(() => bridge.dispose());
  // No real agent starts. A test overrides this answer once per call to play a refusal, after
  // which the accepted one applies again.
  const start = vi.spyOn(bridge.agent, "start").mockResolvedValue({ sessionId: "mine", accepted: true });
  return {
    bridge,
    push,
    recorded,
    start,
    ask: (method: string, params?: unknown) => bridge.handle(method, params),
  };
}

test("a request of any form is answered, in the language of the settings", async () => {
  const { ask } = startBridge();
  // Params that are no record are treated as an empty one, so the list is still answered.
  expect(await ask("sessions/list", ["no", "record"])).toMatchObject({
    sessions: [{ id: "mine" }],
  });
  // "constructor" exists on every plain object, so a bare lookup in a table of methods would find
  // something. The name has to be refused before that.
  for (const method of ["sessions/everything", "constructor"]) {
    await expect(ask(method)).rejects.toThrow(`Unknown method: ${method}`);
  }
  // The name is a known method, but no subsystem joined here supplies a handler, which gives a
  // different error than an unknown name.
  await expect(ask("plugins/list")).rejects.toThrow("not available in this version");
  // The bridge reads the settings at every request, so the new language applies without a restart.
  store("settings.json", { language: "pt-BR" });
  await expect(ask("agent/cancel")).rejects.toThrow("Parâmetro obrigatório inválido: sessionId.");
});

test.each([
  ["checkpoint/restore", "restoreTurn"],
  ["agent/rewind", "rewindTurn"],
] as const)(
  "the host doesn't end in the middle of %s: half of the files would stay",
  async (method, work) => {
    const { bridge, ask } = startBridge();
    // Keeps the work pending until the test resolves it, so that the end of the host falls in the
    // middle.
    const { promise, resolve } = deferred<never>();
    vi.spyOn(bridge.agent, work).mockReturnValue(promise);
    const ended = vi.spyOn(bridge.agent, "dispose");
    const answer = ask(method, { sessionId: "mine", turnIndex: 0 });
    // The request passes several awaits before it reaches the agent. Disposing earlier would find
    // no work to wait for.
    await vi.waitFor(() => expect(bridge.agent[work]).toHaveBeenCalled());
    const ending = bridge.dispose();
    // Gives a dispose that doesn't wait enough time to reach the agent, which the next line would
    // then notice.
    await new Promise((next) => setTimeout(next, 20));
    expect(ended).not.toHaveBeenCalled();
    resolve({ forked: false } as never);
    await Promise.all([answer, ending]);
    expect(ended).toHaveBeenCalled();
  },
);

test("a subsystem answers, hears and ends with the host, and may step in before it", async () => {
  const heard: string[] = [];
  const { bridge, ask } = startBridge({
    requests: { "app/whiteboard/read": (...asked) => asked as never },
    // Any answer but undefined ends the request here; undefined lets it go on to the usual
    // handler.
    take: async (method, { sessionId }) =>
      method === "agent/cancel" && sessionId === "planned" ? { taken: true } : undefined,
    hear: ({ kind }) => void heard.push(kind),
    keepsAlive: () => true,
    // The failure is only logged, and the agent must still be disposed of at the end of this test.
    dispose: () => Promise.reject(new Error("stuck")),
  });
  const page = {};
  // The handler gets the params as a record, the page and the raw value, in this order. The text
  // is no record, so the first is empty.
  expect(await bridge.handle("app/whiteboard/read", "no record", page)).toEqual([{}, page, "no record"]);
  // Access to the session is checked before the handler of a subsystem runs, so the subsystem
  // needs no check of its own here.
  const theirs = ask("app/whiteboard/read", { sessionId: "theirs" });
  await expect(theirs).rejects.toThrow("another account or project");
  const cancel = vi.spyOn(bridge.agent, "cancel").mockResolvedValue();
  expect(await ask("agent/cancel", { sessionId: "planned" })).toEqual({ taken: true });
  await ask("agent/cancel", { sessionId: "mine" });
  // The request for "planned" was taken by the subsystem and never reached the agent.
  expect(cancel.mock.calls).toEqual([["mine"]]);
  // The host may change the list very often.
  for (let change = 0; change < 100; change++) bridge.sessionsChanged();
  // Of the 100 changes the first is told at once, and the other 99 are merged into a single later
  // message.
  expect(heard).toEqual(["sessions-changed"]);
  await vi.waitFor(() => expect(heard).toHaveLength(2));
  expect(bridge.keepsAlive()).toBe(true);
  const ended = vi.spyOn(bridge.agent, "dispose");
  await bridge.dispose();
  expect(ended).toHaveBeenCalled();
});

test("a message that meets a turn of the host's own is told to wait; any other refusal is an error", async () => {
  const { ask, start } = startBridge();
  const message = { draftId: "mine", sessionId: "mine", cwd: join(root, "shop"), prompt: "And then?" };
  // This error becomes an ordinary answer with isAtWork, whereas the other one below reaches the
  // page as a rejection.
  start.mockRejectedValueOnce(new OwnTurnError());
  expect(await ask("agent/start", message)).toEqual({ sessionId: "mine", isAtWork: true });
  start.mockRejectedValueOnce(new ScheduledSessionBusyError("Another window works on it."));
  await expect(ask("agent/start", message)).rejects.toThrow("Another window works on it.");
});

test("events reach the page and hold the agent until they are delivered, but for sessions of others", () => {
  const { bridge, push } = startBridge();
  const event: AgentEvent = { type: "assistant-delta", text: "a", partId: "p" };
  // "draft" has no entry in the store, and a session without an entry counts as accessible.
  for (const key of ["mine", "draft"]) {
    expect(bridge.event(key, event, "t")).toBe("delivered");
    expect(push).toHaveBeenLastCalledWith({ kind: "agent-event", key, event, turnId: "t" });
  }
  expect(bridge.sessionEvent("mine", event)).toBe("delivered");
  expect(push).toHaveBeenLastCalledWith({ kind: "agent-event", key: "mine", event });
  // Forgets the deliveries so far, so that the last check covers only the events of "theirs".
  push.mockClear();
  expect(bridge.event("theirs", event, "t")).toBeUndefined();
  bridge.adopted("draft", "theirs", "t");
  expect(push).not.toHaveBeenCalled();
});

test.each<AgentEvent>([
  { type: "status", status: "running" },
  { type: "question-asked", request: { id: "q", sessionID: "mine", questions: [] } },
])("a session leaves the archive when it needs the person: $type", async (event) => {
  store("sessions.json", { mine: { cwd: join(root, "shop"), title: "Mine", archived: true } });
  const { ask, bridge } = startBridge();
  // An idle status doesn't need the person, so the session stays archived and the list empty. Only
  // the event of the table brings it back.
  bridge.event("mine", { type: "status", status: "idle" }, "t");
  expect(await ask("sessions/list")).toMatchObject({ sessions: [] });
  bridge.event("mine", event, "t");
  expect(await ask("sessions/list")).toMatchObject({ sessions: [{ id: "mine" }] });
});

test("a session that becomes another account's is told of for a moment more at most, and then in words alone", () => {
  const { bridge, push } = startBridge();
  vi.spyOn(performance, "now").mockReturnValue(1000);
  const isTold = (event: AgentEvent) => {
    push.mockClear();
    bridge.event("mine", event, "t");
    return push.mock.calls.length > 0;
  };
  const word: AgentEvent = { type: "assistant-delta", text: "a", partId: "p" };
  expect(isTold(word)).toBe(true);
  const shop = join(root, "shop");
  store("sessions.json", { mine: { cwd: shop, title: "Mine", projectMemoryScopeId: "somebody" } });
  // The word before it admitted the session for 250 ms, so this one passes without a new look at
  // the store.
  expect(isTold(word)).toBe(true);
  // An event that is no word is checked every time. The failed check also withdraws the admission,
  // which is why the next word is withheld as well.
  expect(isTold({ type: "error", message: "secret" })).toBe(false);
  expect(isTold(word)).toBe(false);
});

test("a turn starts as the page asked, under an id of its own", async () => {
  const { ask, start } = startBridge();
  const wanted = { draftId: "d", cwd: "/shop", prompt: " fix it " };
  // The unknown mode is dropped, the unknown permission mode falls back to "auto", and the page's
  // claim of a scheduled run is ignored.
  await ask("agent/start", { ...wanted, mode: "PLAN", permissionMode: "root", scheduledRunId: "r" });
  await ask("agent/start", {
    ...wanted,
    sessionId: "mine",
    model: "m",
    mode: "plan",
    permissionMode: "bypass",
    turnIndex: 2,
    git: { worktree: true },
    intent: { kind: "review-comments", commentCount: 1 },
  });
  const [first, second] = start.mock.calls.map(([options]) => options);
  // The 36 characters are the length of the UUID made for each bridge. The number after it counts
  // the turns, so the second id differs only in its last digit.
  expect(first).toEqual({
    ...wanted,
    turnId: expect.stringMatching(/^vorq-host-turn-.{36}-1$/),
    permissionMode: "auto",
  });
  // The intent isn't passed to the agent, while the other valid fields arrive unchanged.
  expect(second).toEqual({
    ...wanted,
    turnId: first?.turnId.replace(/1$/, "2"),
    sessionId: "mine",
    model: "m",
    mode: "plan",
    permissionMode: "bypass",
    turnIndex: 2,
    git: { worktree: true },
    literal: true,
  });
  await expect(
    ask("agent/start", { ...wanted, sessionId: "cloud", prompt: "@agent:reviewer look" }),
  ).rejects.toThrow("Subagents are unavailable in cloud sessions.");
});

test("the agent is told where an attached file is after the state folder has moved", async () => {
  const { ask, start } = startBridge();
  const { path } = writeAttachment("d", Buffer.from("text"), { name: "" });
  const promptFor = async (...paths: string[]) => {
    const files = paths.map((path) => ({ path, width: 0, height: 0, name: "a.txt" }));
    await ask("agent/start", { draftId: "d", prompt: `read${attachmentBlock(files)}` });
    return unwrapAttachmentPrompt(start.mock.lastCall?.[0].prompt ?? "").attachments.map((file) => file.path);
  };
  // No file with this name exists under the present root, so its path has to stay as it was.
  const elsewhere = "/home/before/attachments/d/gone.txt";
  // The first path has the real file's tail behind another root, and is expected to come back as
  // the path under the present root.
  expect(await promptFor(`/home/before${path.slice(root.length)}`, elsewhere)).toEqual([path, elsewhere]);
});

test("only turns that the agent took are reported", async () => {
  const { bridge, ask, start, recorded } = startBridge();
  const run = async () => {
    // A rejected start is swallowed, so that the end of the turn is still sent below.
    await ask("agent/start", { draftId: "d", prompt: "a" }).catch(() => {});
    const turnId = start.mock.lastCall?.[0].turnId ?? "";
    bridge.event("mine", { type: "status", status: "done" }, turnId);
  };
  start.mockResolvedValueOnce({ sessionId: "mine", accepted: false });
  await run();
  start.mockRejectedValueOnce(new Error("no harness"));
  await run();
  // Both refused turns got a "done" event too, yet nothing was recorded for them.
  expect(recorded).toEqual([]);
  await run();
  // The third start meets the default accepted answer. The request named no session, hence
  // new_session.
  expect(recorded).toMatchObject([["agent_turn_completed", { outcome: "completed", new_session: true }]]);
});

test("a background result continues its session, unless that is gone or in the cloud", async () => {
  const { bridge, start } = startBridge();
  const policy = { deliveryId: "x", mode: "plan", permissionMode: "bypass", scheduledRunId: "r" } as const;
  for (const sessionId of ["gone", "cloud"]) {
    expect(await bridge.continuation(sessionId, "result", policy)).toEqual({ accepted: false });
  }
  const { accepted, turnId } = await bridge.continuation("mine", "result", policy);
  expect(accepted).toBe(true);
  // The delivery id is not among the options that the agent gets; the rest of the policy is.
  const { deliveryId: _, ...followed } = policy;
  const session = { draftId: "mine", sessionId: "mine", cwd: join(root, "shop") };
  // Exactly one call, so the two refused sessions never reached the agent.
  expect(start.mock.calls).toEqual([[{ ...session, ...followed, turnId, prompt: "result" }]]);
});

test("a scheduled run starts only where it belongs, also after it was recorded", async () => {
  const { bridge, start } = startBridge();
  // The slash at the end must not make the folder count as changed, and the spaces around the
  // prompt are trimmed.
  const input = { runId: "r", sessionId: "mine", prompt: " check ", cwd: `${join(root, "shop")}/` };
  const run = (change: object, onTurn: () => unknown = () => {}) =>
    bridge.startScheduledRun({ ...input, ...change }, onTurn);
  await expect(run({ sessionId: "cloud" })).rejects.toThrow("unavailable locally");
  await expect(run({ cwd: root })).rejects.toThrow("working directory has changed");
  await expect(run({}, () => Promise.reject(new Error("stopped")))).rejects.toThrow("stopped");
  // The callback empties the store, so this fails only because the session is checked again after
  // it.
  await expect(run({}, () => store("sessions.json", {}))).rejects.toThrow("unavailable locally");
  // All four refusals, including the two during or after the callback, come before the agent is
  // started.
  expect(start).not.toHaveBeenCalled();
  expect(await run({ sessionId: undefined })).toMatchObject({ sessionId: "mine", accepted: true });
  // Without a session to continue, the run id also serves as the draft id.
  expect(start.mock.lastCall?.[0]).toMatchObject({ draftId: "r", scheduledRunId: "r", prompt: "check" });
  expect(start.mock.lastCall?.[0]).not.toHaveProperty("literal");
  await run({ sessionId: undefined, literal: true });
  expect(start.mock.lastCall?.[0]).toMatchObject({ literal: true });
});

test("a steered prompt counts only when the turn took it", async () => {
  const { bridge, ask, recorded } = startBridge();
  const steer = vi.spyOn(bridge.agent, "steer").mockResolvedValue({ accepted: false });
  const params = { sessionId: "mine", prompt: " go on ", mode: "plan", intent: "implement-plan" };
  await ask("agent/steer", params);
  // The agent refused the prompt, so its intent leaves no event.
  expect(recorded).toEqual([]);
  steer.mockResolvedValue({ accepted: true });
  expect(await ask("agent/steer", params)).toEqual({ accepted: true });
  // The prompt is trimmed and the missing permission mode becomes "auto". The intent is used only
  // for the analytics.
  expect(steer).toHaveBeenLastCalledWith("mine", "go on", { mode: "plan", permissionMode: "auto" });
  expect(recorded).toEqual([
    ["plan_implementation_started", { agent_session_id: "mine", execution: "local" }],
  ]);
});
