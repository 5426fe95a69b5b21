/*
 * Checks what RemoteRunner passes on to the windows, writes to the session list and sends to the
 * host when a remote host names sessions, tells events, loses its line or refuses a request. Every
 * test goes through listenTo, which puts a real registry and a real runner between a mocked host
 * and a mocked sink, and returns once the host's first list has been taken in. A test then speaks
 * as the host through tell, changes what request answers, or swaps the line with reconnect. Host
 * ids such as s0 reach the sink as the longer ids that remoteSessionId makes.
 */
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import type { RemoteRuntimeEvent } from "../../../host/remote/protocol/frames.ts";
import { OwnTurnError } from "../../../host/runners/turn-errors.ts";
import { formerIdsOf } from "../../../host/sessions/registry-entry.ts";
import { createRegistryStore } from "../../../host/sessions/registry-store.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { RemoteRpcError } from "../connection/transport.ts";
import { RemoteRunner } from "./remote-runner.ts";
import { remoteSessionId } from "./session-ids.ts";

/** A connected host that names these sessions, and whatever else it tells. */
async function listenTo(
  sessions: object[],
  working: string[] = [],
  entries: object[] = [],
  target: object = { kind: "ssh", host: "estufa" },
) {
  // The tests rebuild this same id with "a".repeat(32) to work out a session's id here, so the two
  // must stay equal.
  const id = "a".repeat(32);
  const workspace = {
    ...{ id, cwd: `vorq-remote://${id}`, root: "/srv", serverId: "s", status: "connected" },
    target,
  };
  // Does nothing until the runner subscribes. What listenTo returns looks this variable up at each
  // call, so after a reconnect the events go to the newest listener.
  let tell: (event: RemoteRuntimeEvent) => unknown = () => {};
  // Any method but agent/sessions gets the entries, which is enough for agent/timeline. The
  // sessions array is handed over as it is, so a test that changes it later changes the host's
  // next list.
  const request = vi.fn(async (method: string): Promise<unknown> => {
    return method === "agent/sessions" ? sessions : { entries };
  });
  const subscribe = (listener: typeof tell) => {
    tell = listener;
    return () => {};
  };
  const [noteWork, disconnect] = [vi.fn(), vi.fn()];
  const line = { request, subscribe, identity: { capabilities: [], serverId: "s", root: "/srv" } };
  let connection = line;
  let follow: (changed: typeof workspace) => void = () => {};
  /** The line broke, and there is a new one. */
  const reconnect = () => {
    // HostListener compares connections by identity. A copy with the same fields therefore counts
    // as a new line: it is subscribed to afresh, and the host's list is asked for again.
    connection = { ...line };
    follow(workspace);
  };
  const subscribeStatus = (listener: typeof follow) => {
    follow = listener;
    return () => {};
  };
  // The status stays "connected" throughout, so HostListener gets to no question about isHeld,
  // which this object lacks. A test that changes the status has to add it.
  const workspaces = {
    ...{ list: () => [workspace], get: () => workspace, connection: async () => connection },
    ...{ isForgotten: () => false, disconnect },
    ...{ awaited: (answer: unknown) => answer, subscribeStatus, working: () => working, noteWork },
  };
  const registry = createRegistryStore({ file: join(temporaryFolder(), "sessions.json") });
  // Still writes to the file, but counts the writes that go through the options. Reads use the
  // plain registry.
  const saveRegistry = vi.fn(registry.saveRegistry);
  const sink = { event: vi.fn(), sessionEvent: vi.fn(), adopted: vi.fn(), sessionsChanged: vi.fn() };
  const options = { workspaces, registry: { ...registry, saveRegistry } };
  const harness = new RemoteRunner(sink as never, options as never);
  onTestFinished(() => harness.dispose());
  // Reconciling tells sessionsChanged last, after hasList is set. From here on the host is heard
  // only about sessions that are listed or that it has already been heard on.
  await vi.waitFor(() => expect(sink.sessionsChanged).toHaveBeenCalled());
  const listed = () => [...registry.readRegistry().values()];
  return {
    ...{ tell: (event: RemoteRuntimeEvent) => tell(event), request, noteWork, saveRegistry, sink, listed },
    ...{ harness, disconnect, reconnect, cwd: workspace.cwd },
  };
}

/**
 * Gives s0, s1 and so on in the folder that is the workspace's root, each with the same further
 * fields.
 */
const named = (count: number, more: object) =>
  Array.from({ length: count }, (_, index) => ({ sessionId: `s${index}`, cwd: "/srv", ...more }));

// Of 2500 sessions 2000 stay. A title of 1000 characters is cut to 60 and an ellipsis, and a
// model's name of the same length to 256.
test("a host with many sessions is written down in one go, however much it says of them", async () => {
  const long = { title: "x".repeat(1000), model: "m".repeat(1000), running: false };
  const { saveRegistry, listed } = await listenTo(named(2500, long));
  expect(saveRegistry).toHaveBeenCalledTimes(1);
  // One host may not fill the list: this machine's own sessions need room too.
  expect(listed()).toHaveLength(2000);
  expect(listed()[0]).toMatchObject({ title: `${"x".repeat(60)}…`, model: "m".repeat(256) });
});

test("of the sessions that a host names without end, only those in the list are asked about and told", async () => {
  const { tell, request, noteWork, sink, listed } = await listenTo(
    named(10_000, { title: "x", running: true }),
  );
  // One request for the list, and one for the timeline of each of the 2000 running sessions that
  // were kept.
  expect(request).toHaveBeenCalledTimes(2001);
  // Two events for each kept session: its status and timeline-invalidated. The timelines have no
  // entries, so they add none.
  expect(sink.sessionEvent).toHaveBeenCalledTimes(4000);
  noteWork.mockClear();
  sink.sessionEvent.mockClear();

  const event = { type: "status", status: "running" } as const;
  tell({ type: "session", key: "made up", event });
  // No start here waits for this turn, so it would have to be a new session in the list. That is
  // full, and the event is dropped.
  tell({ type: "adopted", draftId: "d", sessionId: "made up", turnId: "t" });
  expect([noteWork, sink.sessionEvent, sink.adopted].flatMap(({ mock }) => mock.calls)).toEqual([]);
  expect(listed()).toHaveLength(2000);
  // The last session that the host named is among the 2000 kept, so its event passes where the
  // made-up one did not.
  tell({ type: "session", key: "s9999", event });
  expect(sink.sessionEvent).toHaveBeenCalledTimes(1);
});

// Summaries are merged by session id before anything is asked. That leaves one request for the
// list and one for the timeline, and one status and one timeline-invalidated.
test("a host that names one session thousands of times is asked about it once", async () => {
  const { request, sink } = await listenTo(
    Array.from({ length: 10_000 }, () => ({ sessionId: "s", running: true })),
  );
  expect([request, sink.sessionEvent].map(({ mock }) => mock.calls.length)).toEqual([2, 2]);
});

test("a host that tells without end is no longer listened to, unless the person goes on to ask it", async () => {
  const { tell, harness, disconnect, sink, request } = await listenTo(named(2, {}));
  const text = "x".repeat(5_000_000);
  // Takes turns between two sessions, because the amount is counted for the whole workspace:
  // spreading the text over sessions gains a host nothing.
  const tellMore = (times: number) => {
    for (let nth = 0; nth < times; nth++) {
      tell({ type: "session", key: `s${nth % 2}`, event: { type: "assistant-delta", partId: "p", text } });
    }
  };
  tellMore(4);
  request.mockResolvedValue({ accepted: true });
  // Asking begins the count anew. Four texts before and four after make 40 million characters, yet
  // only the last 20 million count, and the ninth text is the one too many.
  await harness.steer(remoteSessionId("a".repeat(32), "s0"), "go on");
  tellMore(4);
  expect(disconnect).not.toHaveBeenCalled();
  sink.sessionEvent.mockClear();
  tellMore(1);
  expect(disconnect).toHaveBeenCalledTimes(1);
  // The event that goes over the limit is itself held back, since the count comes before the sink.
  expect(sink.sessionEvent).not.toHaveBeenCalled();
  const id = remoteSessionId("a".repeat(32), "s0");
  // Reading is refused and doesn't begin the count anew, or an open window would bring the host
  // back by itself. Steering does. The mocked disconnect leaves the listener subscribed, so the
  // next event can show that.
  await expect(harness.timeline(id)).rejects.toThrow("mais texto");
  await harness.steer(id, "go on");
  tellMore(1);
  expect(sink.sessionEvent).toHaveBeenCalledTimes(1);
});

test("a card that no window could draw is not told", async () => {
  const { tell, sink } = await listenTo(named(1, {}));
  const ask = (question: string) => {
    const request = { id: "q", sessionID: "s0", questions: [{ question, header: "", options: [] }] };
    tell({ type: "session", key: "s0", event: { type: "question-asked", request } });
  };
  sink.sessionEvent.mockClear();
  ask("Blue?");
  // The error comes out of tell because the event is handled within the listener's own call. It is
  // thrown before the sink is reached, so just the short question is counted.
  expect(() => ask("x".repeat(1_000_000))).toThrow("too long");
  expect(sink.sessionEvent).toHaveBeenCalledTimes(1);
});

test("a card that its host no longer has is closed when the session is read", async () => {
  const { tell, harness, sink } = await listenTo(named(1, {}));
  const ask = (id: string) => {
    const request = { ...{ id, sessionID: "s0", tool: "bash", title: "", description: "" }, resources: [] };
    tell({
      type: "session",
      key: "s0",
      event: { type: "permission-asked", request: { ...request, grantKey: id } },
    });
  };
  ask("gone");
  // Leaves the card "new" as the first call, which the slice below skips.
  sink.sessionEvent.mockClear();
  const session = remoteSessionId("a".repeat(32), "s0");
  const reading = harness.timeline(session);
  // Arrives while the timeline is being read. The answer names no permissions at all, but that may
  // close only cards from before the reading: "gone" is withdrawn and "new" stays open.
  ask("new");
  await reading;
  const end = { type: "permission-resolved", requestID: "gone", reply: "reject", withdrawn: true };
  expect(sink.sessionEvent.mock.calls.slice(1)).toEqual([[session, end]]);
});

test("after a restart a session that is still at work tells since when, and what it does", async () => {
  const id = remoteSessionId("a".repeat(32), "s0");
  const call = { callId: "c", name: "bash", args: { command: "make" } };
  // The id in the second argument marks the session as at work before the restart. That is why its
  // status carries a since, taken from the time in the list. The tool call has no output, so it
  // counts as still going on.
  const { sink, listed } = await listenTo(named(1, { running: true }), [id], [{ kind: "tool", tool: call }]);
  const since = listed()[0]?.updatedAt;
  // The timeline is asked for without holding up the list, so its event may come after listenTo
  // has returned. The status has been told by then.
  await vi.waitFor(() => expect(sink.sessionEvent).toHaveBeenCalledWith(id, { type: "tool-start", ...call }));
  expect(sink.sessionEvent).toHaveBeenCalledWith(id, { type: "status", status: "running", since });
});

test("what a subagent asks while the line is broken is told, though its session's turn is over", async () => {
  const { tell, request, reconnect, noteWork, sink } = await listenTo(named(1, { ended: "done" }));
  const id = remoteSessionId("a".repeat(32), "s0");
  // The answer below holds this same object, so setting its status later changes what the host
  // says at the next reconnect.
  const run = { id: "r", parentSessionId: "s0", status: "running" } as SubagentRun;
  tell({ type: "session", key: "s0", event: { type: "subagent-run", run } });
  tell({ type: "session", key: "s0", event: { type: "status", status: "done" } });
  // So the next start of this program connects to the host too.
  expect(noteWork).toHaveBeenLastCalledWith(id, true);
  const answer = request.getMockImplementation();
  const asked = { entries: [], runs: [run], permissions: [{ id: "p", sessionID: "s0" }] };
  request.mockImplementation(async (method) => (method === "agent/timeline" ? asked : answer?.(method)));
  // The host's summary doesn't call the session running. Its timeline is asked for because the
  // subagent's run still counts as work.
  reconnect();
  const card = { type: "permission-asked", request: { id: "p", sessionID: id } };
  await vi.waitFor(() => expect(sink.sessionEvent).toHaveBeenCalledWith(id, card));
  // So is its end.
  run.status = "completed";
  reconnect();
  const end = { type: "subagent-run", run: { ...run, parentSessionId: id } };
  await vi.waitFor(() => expect(sink.sessionEvent).toHaveBeenCalledWith(id, end));
});

test("a session that its host no longer has neither works nor waits any more", async () => {
  const sessions = named(1, {});
  const { tell, reconnect, noteWork, sink } = await listenTo(sessions);
  const id = remoteSessionId("a".repeat(32), "s0");
  const run = { id: "r", parentSessionId: "s0", status: "running" } as SubagentRun;
  const request = { id: "q", sessionID: "s0", questions: [] };
  tell({ type: "session", key: "s0", event: { type: "subagent-run", run } });
  tell({ type: "session", key: "s0", event: { type: "question-asked", request } });
  // Empties the very array that the host answers with, so its next list is without s0.
  sessions.length = 0;
  // The new line has heard no events yet, so the missing session counts as gone: its open question
  // is closed as rejected and its status becomes idle.
  reconnect();
  const ends = [
    { type: "question-resolved", requestID: "q", rejected: true },
    { type: "status", status: "idle" },
  ];
  for (const end of ends) await vi.waitFor(() => expect(sink.sessionEvent).toHaveBeenCalledWith(id, end));
  expect(noteWork).toHaveBeenLastCalledWith(id, false);
});

test("a request that was stopped as the line broke is stopped on its host once that is back", async () => {
  const { harness, request, reconnect, cwd } = await listenTo([]);
  const asked = (wanted: string) => request.mock.calls.filter(([method]) => method === wanted);
  const answer = request.getMockImplementation();
  let isBroken = true;
  request.mockImplementation(async (method) => {
    if (method === "agent/start") return new Promise(() => {});
    // A plain error means that no answer came, so the stop is kept for the next line. A
    // RemoteRpcError would be the host's answer and would end it.
    if (method === "agent/cancelDraft" && isBroken) throw new Error("Remote connection closed");
    return answer?.(method);
  });
  void harness.start({ draftId: "d", turnId: "t", cwd, prompt: "go" });
  // Stopping tells the host only if the start already has its connection; before that, nothing has
  // left.
  await vi.waitFor(() => expect(asked("agent/start")).toHaveLength(1));
  await harness.cancel("d");
  isBroken = false;
  // The second time there is nothing left to tell.
  for (const lists of [2, 3]) {
    reconnect();
    // The list is asked for after the kept stops are sent, so once it has been requested, a stop
    // on that line would already show. The first list was the one in listenTo.
    await vi.waitFor(() => expect(asked("agent/sessions")).toHaveLength(lists));
  }
  const stop = ["agent/cancelDraft", { draftId: "d", turnId: "t" }];
  // One call failed on the broken line and one got through on the next. The third line brought
  // none.
  expect(asked("agent/cancelDraft")).toEqual([stop, stop]);
});

test("a turn that ended before the line was back is over, also if it broke before the host had answered", async () => {
  const sessions: object[] = [];
  const { harness, request, sink, reconnect, cwd } = await listenTo(sessions);
  const answer = request.getMockImplementation();
  request.mockImplementation(async (method) => {
    return method === "agent/start" ? new Promise(() => {}) : answer?.(method);
  });
  const turn = { draftId: "draft-d", turnId: "t" };
  void harness.start({ ...turn, cwd, prompt: "go" });
  await vi.waitFor(() => expect(request.mock.calls.flat()).toContain("agent/start"));
  // The draft, the turn and accepted together match the summary to the start that still waits. It
  // is adopted and, as it no longer runs, told as ended, though no event ever spoke of it.
  sessions.push({ ...turn, sessionId: "s0", title: "go", accepted: true, running: false, ended: "done" });
  reconnect();
  const id = remoteSessionId("a".repeat(32), "s0");
  await vi.waitFor(() => expect(sink.sessionEvent).toHaveBeenCalledWith(id, { type: "done" }));
  expect(sink.sessionEvent).toHaveBeenCalledWith(id, { type: "status", status: "done" });
});

test("a message that meets a turn of its host's own is told to wait, as on this machine", async () => {
  const { harness, request, cwd } = await listenTo([]);
  request.mockRejectedValue(new RemoteRpcError("The session is already processing a message.", true));
  const started = harness.start({ draftId: "d", turnId: "t", cwd, prompt: "go" });
  await expect(started).rejects.toBeInstanceOf(OwnTurnError);
});

// The new runner has no start for this turn, so the host's word is taken as that of a new session.
// The draft was still marked as at work, and so it is kept as a former id.
test("a session that a host names only after a restart is known by the draft whose request was sent before", async () => {
  const { tell, listed } = await listenTo([], [remoteSessionId("a".repeat(32), "draft-d")]);
  tell({ type: "adopted", draftId: "draft-d", sessionId: "s0", turnId: "t" });
  expect(listed().flatMap(formerIdsOf)).toEqual(["draft-d"]);
});

test("a session can be deleted once its container is gone, but not while that is only out of reach", async () => {
  const container = "c".repeat(64);
  const web = { kind: "docker", container, name: "web" };
  const { harness, request, listed } = await listenTo(named(1, {}), [], [], web);
  const remove = (reason: string) => {
    request.mockRejectedValue(new Error(`Remote command failed (1): ${reason}`));
    // The host can't be asked in either case, so the text of the error decides whether the session
    // leaves the list.
    return harness.close(remoteSessionId("a".repeat(32), "s0"));
  };
  await expect(remove("Cannot connect to the Docker daemon")).rejects.toThrow("Cannot connect");
  expect(listed()).toHaveLength(1);
  await remove(`Error response from daemon: No such container: ${container}`);
  expect(listed()).toEqual([]);
});

test("a host that refused a request can't take the draft that the person goes on with elsewhere", async () => {
  const { harness, request, sink, tell, cwd, listed } = await listenTo([]);
  request.mockRejectedValue(new RemoteRpcError("No model."));
  // Once the start has failed it no longer waits, so the adoption told next finds no start of its
  // own, and the sink hears of no adopted draft.
  await expect(harness.start({ draftId: "draft-d", turnId: "t", cwd, prompt: "go" })).rejects.toThrow(
    "No model.",
  );
  tell({ type: "adopted", draftId: "draft-d", sessionId: "theirs", turnId: "later" });
  expect(sink.adopted).not.toHaveBeenCalled();
  // It may be another desktop's, so it is listed.
  expect(listed()).toHaveLength(1);
  // Otherwise pages would give it what is written for the draft.
  expect(listed().flatMap(formerIdsOf)).toEqual([]);
});
