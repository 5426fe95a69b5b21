/*
 * Drives an `AgentActivityCenter` through the pushes it gets from agents and the session list,
 * then reads back what a person would notice: posted notices, the badge, the states of panes and
 * the rows of the menu. The clock is faked, so elapsed times are exact numbers. Notices are posted
 * through `setImmediate` and thus wait until a test moves the fake timers, while badge and states
 * change at once. The helpers below only shorten the building of pushes; the center and the
 * recorded values are made anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { AgentEvent, SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../shared/subagents/subagent-run.ts";
import { AgentActivityCenter } from "./activity-center.ts";

let notices: string[];
let badge: number;
let active: boolean;
let visible: Set<string>;
let center: AgentActivityCenter;

beforeEach(() => {
  // Runs are measured from this start, so tests write later moments as 1_000_000 plus the elapsed
  // milliseconds.
  vi.useFakeTimers({ now: 1_000_000 });
  setLanguage("en");
  notices = [];
  badge = 0;
  active = false;
  visible = new Set();
  center = new AgentActivityCenter({
    notifier: {
      prepare() {},
      post: (kind, id, title, body) => notices.push(`${kind} ${id} ${title}: ${body}`),
    },
    // Both answers are functions that read the variables at each call, so a test can focus the app
    // or show a session after the center was built.
    isAppActive: () => active,
    visibleSessions: () => visible,
    onUnseenChanged: (count) => {
      badge = count;
    },
  });
});
afterEach(() => {
  vi.useRealTimers();
  setLanguage("pt-BR");
});

/**
 * The key alone decides which session an event counts for, whatever ids stand inside the event.
 */
const event = (key: string, event: AgentEvent) => center.ingest({ kind: "agent-event", key, event });
const status = (key: string, value: "running" | "done" | "error" | "cancelled" | "idle") =>
  event(key, { type: "status", status: value });
/**
 * Replaces the whole listing: a session left out here counts as archived or never begun, and
 * `list()` empties it. The title falls back to the id.
 */
const list = (...sessions: (Partial<SessionMeta> & { id: string })[]) =>
  center.ingest({
    kind: "sessions-changed",
    sessions: sessions.map((session) => ({
      cwd: "/",
      title: session.id,
      status: "idle",
      createdAt: 0,
      updatedAt: 0,
      ...session,
    })),
  });
/**
 * A complete call in session "s". With `isError` it must not count as a changed file.
 */
const tool = (callId: string, name: string, args: Record<string, unknown>, isError = false) => {
  event("s", { type: "tool-start", callId, name, args });
  event("s", { type: "tool-end", callId, name, output: "", isError });
};
/**
 * The id stays "p" unless overridden, so asking twice in one session repeats the same request, and
 * asking in two sessions checks that they aren't mixed up.
 */
const permission = (extra: Partial<PermissionRequest> = {}): AgentEvent => ({
  type: "permission-asked",
  request: {
    id: "p",
    sessionID: "s",
    tool: "bash",
    title: "npm test",
    description: "",
    resources: [],
    grantKey: "k",
    ...extra,
  },
});
const stateOf = (id: string) => center.paneActivities()[id]?.state;

test("a run is told by what it did, once, and marked until it is seen", async () => {
  list({ id: "s", title: "Fix login" });
  status("s", "running");
  tool("1", "edit", { path: "a.ts" });
  // A repeated end of a call that is over must add nothing. The notice tells of two files: a.ts,
  // edited twice, and b.ts; the write to c.ts failed.
  event("s", { type: "tool-end", callId: "1", name: "edit", output: "", isError: false });
  tool("2", "edit", { path: "a.ts" });
  tool("3", "write", { path: "b.ts" });
  tool("4", "write", { path: "c.ts" }, true);
  vi.setSystemTime(1_000_000 + 180_000);
  status("s", "done");
  // The second end finds the state already "finished" and returns early, so there is only one
  // notice. The late delta after it must not bring the run back to life either.
  status("s", "done");
  event("s", { type: "assistant-delta", text: "late", partId: "p" });
  // Lets the pending `setImmediate` run; before that `notices` is still empty.
  await vi.advanceTimersByTimeAsync(1);
  expect(notices).toEqual(["finished s Fix login: 2 changed files · 3 min"]);
  expect([badge, stateOf("s")]).toEqual([1, "finished"]);
  active = true;
  visible.add("s");
  center.settleVisible();
  expect(badge).toBe(0);
});

test("a run that began before this program did is told from its beginning", async () => {
  // The start is taken from `since`, not from now: 600,000 ms are 600 seconds, told as 10 min. It
  // also makes the label "Thinking…" instead of "Starting…", since the run is already under way.
  event("s", { type: "status", status: "running", since: 1_000_000 - 600_000 });
  expect(center.paneActivities().s?.label).toBe("Thinking…");
  tool("1", "edit", { path: "a.ts" });
  status("s", "done");
  await vi.advanceTimersByTimeAsync(1);
  expect(notices).toEqual([expect.stringContaining("1 changed file · 10 min")]);
});

test("an open card holds the run; one of an app's view does not", async () => {
  status("s", "running");
  event("s", permission({ id: "view", lifetime: "view" }));
  expect(stateOf("s")).toBe("running");
  event("s", permission());
  // The same request again is neither a second thing to wait for nor a second notice. The two
  // notices at the end are one for the view's card and one for this request.
  event("s", permission());
  // While a request is open, neither "running" nor "idle" may take the card's state away; only its
  // answer does.
  status("s", "running");
  status("s", "idle");
  expect(stateOf("s")).toBe("waiting");
  event("s", { type: "permission-resolved", requestID: "p", reply: "once" });
  expect(center.paneActivities().s).toMatchObject({ state: "running", label: "Resuming…" });
  await vi.advanceTimersByTimeAsync(1);
  expect(notices).toHaveLength(2);
});

test("a session waits as long as a subagent of it does, also when the agent's own turn is over", async () => {
  const subagent = { runId: "r", name: "x" };
  const isDone = { type: "permission-resolved", requestID: "p", reply: "once" } as const;
  status("s", "running");
  event("s", permission({ id: "own" }));
  event("s", permission({ subagent }));
  // The agent's own request "own" falls away with its turn, but the subagent's "p" is still open.
  // So the end is kept in `after`, and "finished" only shows once "p" is answered.
  status("s", "done");
  list({ id: "s" });
  expect(center.paneActivities().s).toMatchObject({ state: "waiting", label: "Waiting for your approval" });
  event("s", isDone);
  expect(stateOf("s")).toBe("finished");
  // The answer made the center forget this request, so asking again under the same id is told
  // again. That is the second "permission" after the first "finished" below.
  event("s", permission({ subagent }));
  // A new turn begins although a request is open, because the turn before it had ended. The
  // session still shows as waiting, and the steps of the new turn don't cover that up.
  status("s", "running");
  tool("1", "edit", { path: "a.ts" });
  expect(center.paneActivities().s).toMatchObject({ state: "waiting", label: "Waiting for your approval" });
  event("s", isDone);
  expect(stateOf("s")).toBe("running");
  status("s", "done");
  await vi.advanceTimersByTimeAsync(1);
  expect(notices.map((notice) => notice.split(" ")[0])).toEqual([
    "permission",
    "permission",
    "finished",
    "permission",
    "finished",
  ]);
});

test("a session works as long as a subagent of it does, also when the agent's own turn is over", () => {
  // The center reads only the id and the status of a run, so the cast leaves out the rest.
  const subagent = (state: string) =>
    event("s", { type: "subagent-run", run: { id: "r", status: state } as SubagentRun });
  const isAtWork = { state: "running", label: "Subagent working…" };
  status("s", "running");
  subagent("running");
  expect(center.paneActivities().s?.label).toBe("Delegating a subtask…");
  status("s", "done");
  event("s", { type: "assistant-delta", text: "late", partId: "p" });
  // Past the grace time of 5 seconds, a listing that says "idle" would end the agent's own turn.
  // Here only the subagent is at work, so the session must stay running.
  vi.setSystemTime(1_000_000 + 6000);
  list({ id: "s" });
  expect(center.paneActivities().s).toMatchObject(isAtWork);
  event("s", permission({ subagent: { runId: "r", name: "x" } }));
  expect(stateOf("s")).toBe("waiting");
  event("s", { type: "permission-resolved", requestID: "p", reply: "once" });
  expect([center.paneActivities().s, center.runningCount]).toMatchObject([isAtWork, 1]);
  status("s", "running");
  expect(center.paneActivities().s?.label).toBe("Starting…");
  status("s", "done");
  subagent("completed");
  expect(stateOf("s")).toBe("finished");
  // Its end isn't told any more once the session goes on under another id, or its host was given up.
  subagent("running");
  center.follow("s", "t");
  expect([stateOf("s"), center.runningCount]).toEqual(["finished", 0]);
  subagent("running");
  // "idle" clears the subagents too; otherwise the session would go on showing "Subagent working…"
  // with nobody left to report its end.
  status("s", "idle");
  expect([stateOf("s"), center.runningCount]).toEqual(["idle", 0]);
});

test("a subagent that waits stays with its session when that goes on under another id", () => {
  const subagent = { runId: "r", name: "x" };
  list({ id: "s" });
  status("s", "running");
  event("s", permission({ subagent }));
  status("s", "done");
  // The open request moves to "t", and the kept end becomes idle in place of "finished", as the
  // turn that finished isn't part of the new session. That is why the answer leads to "idle"
  // below.
  center.follow("s", "t");
  list({ id: "t" });
  expect([stateOf("s"), stateOf("t"), center.snapshot().waiting]).toEqual([undefined, "waiting", 1]);
  event("t", { type: "permission-resolved", requestID: "p", reply: "once" });
  expect([stateOf("t"), center.runningCount]).toEqual(["idle", 0]);
});

test("only the session whose agent asks waits, whichever its card names", () => {
  event("s", permission({ sessionID: "made up" }));
  event("s", { type: "question-asked", request: { id: "q", sessionID: "another", questions: [] } });
  // Both requests wait under "s", and a waiting session counts as running, hence 1.
  expect([center.runningCount, Object.keys(center.paneActivities())]).toEqual([1, ["s"]]);
});

test("each session that waits is told, though agents give their requests the same ids", async () => {
  // All three requests have the id "p". They are told apart because the session's id is part of
  // the key that stops repeated notices.
  event("s", permission({ title: "Allow tool bash?", description: "rm -rf build" }));
  event("t", permission({ sessionID: "t" }));
  const tool = "mcp__tasks_add";
  event("u", permission({ tool, title: `Allow tool ${tool}?`, description: '{ "title": "milk" }' }));
  await vi.advanceTimersByTimeAsync(1);
  expect(notices).toEqual([
    expect.stringMatching(/^permission s .*: rm -rf build$/),
    expect.stringMatching(/^permission t .*: npm test$/),
    expect.stringMatching(/^permission u .*: tasks_add \{ "title": "milk" \}$/),
  ]);
});

test("a question is told in its own words, not by a header that is only its beginning", async () => {
  const question = { question: "Which database should the report read from?", options: [] };
  const ask = (id: string, header: string) =>
    event("s", {
      type: "question-asked",
      request: { id, sessionID: "s", questions: [{ ...question, header }] },
    });
  // This header is the question cut short, so the whole question is told. "Database" says
  // something of its own and is told as it is.
  ask("1", "Which database should the rep…");
  ask("2", "Database");
  await vi.advanceTimersByTimeAsync(1);
  expect(notices).toEqual([
    expect.stringMatching(/: Which .* read from\?$/),
    expect.stringMatching(/: Database$/),
  ]);
});

test("tokens: the largest input and every output, whatever the order", () => {
  // 300 + 50 + 20 = 370: the largest input counts once, outputs are added up, and the third
  // report, equal to the first, adds nothing.
  const reports: [number, number][] = [
    [300, 50],
    [100, 20],
    [300, 50],
  ];
  status("s", "running");
  for (const [inputTokens, outputTokens] of reports) {
    event("s", { type: "usage", usage: { inputTokens, outputTokens, contextLimit: 1000 } });
  }
  status("s", "done");
  expect(center.paneActivities().s?.summary).toContain("370 tokens");
});

test("a listing ends a run whose end was lost, but not a young one", () => {
  status("s", "running");
  // 3 seconds are within the grace time of 5, when the list may have been read before the run
  // began; 6 seconds are not.
  vi.setSystemTime(1_000_000 + 3000);
  list({ id: "s" });
  expect(stateOf("s")).toBe("running");
  vi.setSystemTime(1_000_000 + 6000);
  list({ id: "s" });
  expect(stateOf("s")).toBe("idle");
});

test("what happened under the draft belongs to the session", async () => {
  status("draft", "running");
  status("draft", "error");
  // The failure's notice is still pending under "draft". It looks up the adopted id and the title
  // only when it is posted, so it names "s" and "Named".
  center.ingest({ kind: "session-adopted", draftId: "draft", sessionId: "s", turnId: "t" });
  list({ id: "s", title: "Named" });
  await vi.advanceTimersByTimeAsync(1);
  expect(notices[0]).toMatch(/^failed s Named/);
  expect(center.snapshot()).toMatchObject({ unseen: 1, unseenFailed: 1, total: 1 });
  center.forget("s");
  expect([badge, center.snapshot().total]).toEqual([0, 0]);
});

test("what is archived, or never began, is nothing to look at, unless it waits for an answer", () => {
  list({ id: "done" }, { id: "s" });
  for (const id of ["done", "s", "draft"]) status(id, "running");
  status("done", "done");
  event("s", permission());
  expect(badge).toBe(2);
  // "done" has ended and is no longer listed, so its mark goes. "s" waits and keeps its mark.
  list();
  expect([badge, center.snapshot().unseen]).toEqual([1, 1]);
  // The failed draft raises the badge at first; the pending notices then clear marks of ended,
  // unlisted sessions before posting. The notice itself still comes.
  status("draft", "error");
  vi.runAllTimers();
  expect(badge).toBe(1);
  expect(notices.at(-1)).toMatch(/^failed draft /);
});

test("rows: what needs the person first, the listing's order within", () => {
  list({ id: "i1" }, { id: "r", status: "running" }, { id: "f" }, { id: "s" }, { id: "i2" });
  status("f", "running");
  status("f", "error");
  event("s", permission());
  const snapshot = center.snapshot(3);
  expect(snapshot.sessions.map((row) => row.id)).toEqual(["s", "r", "f"]);
  // `running` counts live activities, here the waiting "s". "r" is running only according to the
  // listing and has no activity.
  expect(snapshot).toMatchObject({ total: 5, waiting: 1, running: 1 });
});

test("what the person has seen takes no place from sessions that ended unseen", () => {
  list({ id: "seen" }, { id: "unseen" }, { id: "old" });
  for (const id of ["seen", "unseen"]) {
    status(id, "running");
    status(id, "done");
  }
  active = true;
  visible = new Set(["seen"]);
  // Only "seen" loses its mark. With room for one row, the unseen session wins although it is
  // listed later.
  center.settleVisible();
  expect(center.snapshot(1).sessions.map((row) => row.id)).toEqual(["unseen"]);
  expect(center.paneActivities()).toMatchObject({ seen: { unseen: false }, unseen: { unseen: true } });
});

test("the clock runs only while somebody watches a running session", () => {
  const changed = vi.fn();
  status("s", "running");
  center.onChange(changed);
  vi.advanceTimersByTime(3000);
  expect(changed).not.toHaveBeenCalled();
  center.setWatched(true);
  vi.advanceTimersByTime(3000);
  expect(changed).toHaveBeenCalledTimes(3);
  status("s", "done");
  // The ticker has stopped; the one timer that may be left is the pending notice.
  expect(vi.getTimerCount()).toBeLessThanOrEqual(1);
});

test("nothing is said of sessions that belong to an account that left", () => {
  const account = (email: string) => {
    const user = { email, name: "" };
    const idle = {
      signingIn: false,
      userCode: "",
      verificationUrl: "",
      error: null,
      errorKind: null,
      revision: 0,
    };
    center.ingest({ kind: "auth-changed", state: { ...idle, user } });
  };
  account("ana@example.com");
  list({ id: "s" }, { id: "open" });
  status("s", "running");
  status("open", "running");
  event("s", permission());
  status("open", "done");
  // The new listing must come before the change of account, which drops the activities missing
  // from it. Until then "s" stays, because it waits.
  list({ id: "open" });
  // The notice for "s" is dropped when its turn comes, as the account has changed and "s" isn't
  // listed. "open" is listed and is told.
  account("bia@example.com");
  vi.runAllTimers();
  expect(notices).toEqual([expect.stringContaining("finished open")]);
  expect([badge, center.runningCount, Object.keys(center.paneActivities())]).toEqual([1, 0, ["open"]]);
});

test("of thousands of sessions only those in sight are looked at when an agent tells of a step", () => {
  const looked = vi.fn(() => "Old");
  const old = Array.from({ length: 1000 }, (_, index) => ({
    ...{ id: `old ${index}`, cwd: "/", status: "idle" as const, createdAt: 0, updatedAt: 0 },
    // A getter, so that each look at an old session's title is counted.
    get title() {
      return looked();
    },
  }));
  // Spreading reads the getter once and leaves a plain title on "s". The two looks counted below
  // are thus the rows of "old 0" and "old 1".
  center.ingest({ kind: "sessions-changed", sessions: [...old, { ...(old[0] as SessionMeta), id: "s" }] });
  status("s", "running");
  looked.mockClear();
  const { sessions, total } = center.snapshot(3);
  expect([sessions.map(({ id }) => id), total]).toEqual([["s", "old 0", "old 1"], 1001]);
  expect(looked).toHaveBeenCalledTimes(2);
});

test("a session says that it runs a command only as long as it does", () => {
  const label = () => center.paneActivities().s?.label;
  const begin = (callId: string, command: string) =>
    event("s", { type: "tool-start", callId, name: "bash", args: { command } });
  const end = (callId: string) =>
    event("s", { type: "tool-end", callId, name: "bash", output: "", isError: false });
  status("s", "running");
  begin("1", "make");
  begin("2", "ls");
  // "make" is still running, so the label goes back to it. Only when no call is left is the model
  // taken to be thinking.
  end("2");
  expect(label()).toBe("Running make…");
  end("1");
  expect(label()).toBe("Thinking…");
});
