/*
 * Runs a workbench against a played host and checks that sessions keep what belongs to them while
 * others are started, opened, left or continued elsewhere. Each test supplies the host's answers,
 * drives sessions, layout or navigation directly, and then looks at signals or at how often the
 * timeline was requested.
 */
import { expect, test, vi } from "vitest";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { TimelineItem } from "../../shared/timeline/timeline-item.ts";
import { connectHost } from "../host/bridge.ts";
import { playRecording } from "../host/play-recording.ts";
import type { Recording } from "../host/recording.ts";
import { createLayout } from "./layout.ts";
import type { Session } from "./session.ts";
import { createWorkbench } from "./workbench.ts";

const ids = Array.from({ length: 20 }, (_, index) => `s${index}`);

/**
 * Opens a workbench whose host lists twenty idle sessions with empty timelines. Answers given by a
 * test are spread last, so they replace a default of the same name.
 */
function openWorkbench(answers: Recording["answers"] = {}) {
  const sessions = ids.map((id) => ({
    id,
    cwd: "/work",
    title: id,
    status: "idle" as const,
    createdAt: 1,
    updatedAt: 1,
  }));
  const vorq = playRecording({
    answers: { "sessions/list": { sessions }, "sessions/timeline": { entries: [] }, ...answers },
  });
  const layout = createLayout(undefined, undefined);
  return createWorkbench(connectHost(vorq, queueMicrotask), [], layout);
}

const write = (session: Session, text: string) => {
  session.writing.value = { text, references: [], attachments: [] };
};

test("what is written for the next session stays while the last one starts, and after", async () => {
  // The promise's executor runs at once and swaps this placeholder for the real resolver, so
  // agent/start stays unanswered until the test calls begin.
  let begin = () => {};
  const begun = new Promise<void>((resolve) => (begin = resolve));
  const { conversation, layout, sessions } = openWorkbench({
    "agent/start": () => begun.then(() => ({ sessionId: "s1" })),
  });
  const first = sessions.draft();
  write(first, "First");
  first.permissionMode.value = "bypass";
  const sent = conversation.send(first);
  const next = sessions.draft();
  expect(next.permissionMode.value).toBeUndefined();
  write(next, "Second");
  // The first session has no id yet, but its new text must not land under the empty key, where the
  // next session's draft is kept.
  write(first, "and then");
  expect(layout.draftOf("").text).toBe("Second");
  begin();
  await sent;
  expect([layout.draftOf("").text, layout.draftOf("s1").text]).toEqual(["Second", "and then"]);
});

test("one more session than are kept still gets its events, and so does one that Back leads to", () => {
  const { go, sessions } = openWorkbench();
  for (const id of ids) go.toSession(id);
  // Twenty visits leave nineteen steps back, from s19 to s0.
  for (let steps = 1; steps < ids.length; steps++) go.back();
  const place = go.place.value;
  expect(place.tab === "agent" && [place.session.id.value, sessions.byKey("s0") === place.session]).toEqual([
    "s0",
    true,
  ]);

  for (const id of ids) write(sessions.open(id), "unsent");
  const another = sessions.open("another");
  expect(sessions.byKey("another")).toBe(another);
});

test("a session that was left behind shows what it missed while the page stood still", async () => {
  const entries: TimelineItem[] = [];
  // Each answer copies the entries, so a later push cannot change one already given.
  const { layout, sessions } = openWorkbench({ "sessions/timeline": () => ({ entries: [...entries] }) });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  layout.panes.value = ["s2"];
  entries.push({ kind: "user", text: "Missed", partId: "u", turnIndex: 0 });
  await sessions.refresh(true);
  sessions.open("s1");
  await vi.waitFor(() => expect(session.turns.value).toHaveLength(1));
});

test("whoever comes back to the window reads a conversation again only when another program went on with it", async () => {
  let updatedAt = 1;
  let status: "idle" | "running" = "idle";
  const list = () => [{ id: "s1", cwd: "/work", title: "", status, createdAt: 1, updatedAt }];
  const read = vi.fn(() => ({ entries: [] }));
  const vorq = playRecording({
    answers: { "sessions/list": () => ({ sessions: list() }), "sessions/timeline": read },
  });
  const host = connectHost(vorq, (run) => run());
  const { layout, sessions } = createWorkbench(host, [], createLayout(undefined, undefined));
  await sessions.refresh(true);
  layout.panes.value = ["s1"];
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Counts the timeline requests made by the time one refresh has settled; clearing first leaves
  // out those of earlier steps.
  const readAgain = async () => {
    read.mockClear();
    await sessions.refresh(false);
    return read.mock.calls.length;
  };
  expect(await readAgain()).toBe(0);
  const tell = (event: AgentEvent) => vorq.play.push({ kind: "agent-event", key: "s1", event });
  tell({ type: "status", status: "running" });
  // This read must have begun before the next count clears the calls, or it could be counted
  // there.
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  [status, updatedAt] = ["running", 2];
  expect(await readAgain()).toBe(0);
  tell({ type: "status", status: "done" });
  [status, updatedAt] = ["idle", 3];
  vorq.play.push({ kind: "sessions-changed", sessions: list() });
  expect(await readAgain()).toBe(0);
  // Times 2 and 3 came with events of a run that the page was told of; 4 comes with none, so it
  // causes one read, and asking again at 4 causes no other.
  updatedAt = 4;
  expect(await readAgain()).toBe(1);
  expect(await readAgain()).toBe(0);
});
