/*
 * Each test opens its own workbench with a table of host answers, either fixed or worked out at
 * each request, then changes what the host would say and checks what the open sessions and the
 * stored texts become. Changes reach the page in two ways: the test makes it read the list, or it
 * pushes an event. Answers that close over a local variable must see it changed before the push,
 * since a pushed list can cause a complete read. Expectations inside `vi.waitFor` depend on such a
 * read; the others must hold at once.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { AgentEvent, SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { META, openWorkbench, shown, user, write } from "../workbench.fixture.ts";
import { NOTHING_WRITTEN } from "../writing/writing.ts";

/**
 * Twenty is more than the 12 sessions of `KEPT_SESSIONS`, so opening them all makes the page let
 * some go.
 */
const ids = Array.from({ length: 20 }, (_, index) => `s${index}`);
/**
 * Tests spread this first, so an answer that they give under the same name replaces the one here.
 */
const many = {
  "sessions/list": { sessions: ids.map((id) => ({ ...META, id })) },
  "sessions/timeline": { entries: [] },
};

test("a session that belongs to an account which left is closed", async () => {
  let listed = [META, { ...META, id: "s2" }];
  const { go, panes, sessions, vorq, host } = openWorkbench({
    "sessions/list": () => ({ sessions: listed }),
    "sessions/timeline": { entries: [] },
  });
  await sessions.refresh(true);
  go.toSession("s1");
  // The answer has to change before the push. The pushed list lacks s1, so `takeChangedList` reads
  // the complete list, and `letGoneGo` closes s1 only if it is missing there too.
  listed = listed.slice(1);
  vorq.play.push({ kind: "sessions-changed", sessions: listed });
  host.settle();
  await vi.waitFor(() => expect(sessions.byKey("s1")).toBeUndefined());
  expect(panes.focused.value.id.value).toBeNull();
});

test("a conversation that was open is read once its account is confirmed", async () => {
  let isConfirmed = false;
  const { sessions, vorq } = openWorkbench({
    "sessions/list": () => (isConfirmed ? { sessions: [META] } : { sessions: [], withheld: 1 }),
    "sessions/timeline": () => {
      if (isConfirmed) return { entries: [user(0, "First")] };
      throw new Error("This conversation belongs to another account or project.");
    },
  });
  await sessions.readList();
  expect(sessions.withheld.value).toBe(1);
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("unavailable"));
  isConfirmed = true;
  // The list was empty before, so nothing is lost or back from the archive and the push is applied
  // directly. `takeList` reads s1 again because its history is "unavailable" and its id was not
  // listed before.
  vorq.play.push({ kind: "sessions-changed", sessions: [META], withheld: 0 });
  await vi.waitFor(() => expect(shown(session)).toEqual([["First"]]));
  expect(sessions.withheld.value).toBe(0);
});

test("an archived session works in its own folder, also when it was open before the list came", async () => {
  const meta = { ...META, archived: true as const };
  const { sessions } = openWorkbench({ "sessions/list": { sessions: [meta, { ...meta, id: "s2" }] } });
  // At this point no entry for s1 is known, so its folder can only come from the loop over
  // archived sessions in `readList`. s2 is opened after the list and covers the other order.
  const early = sessions.open("s1");
  await sessions.readList();
  expect([early.folder.value, sessions.open("s2").folder.value]).toEqual(["/work", "/work"]);
});

test("a session that the host took out of the archive is among the others alone", async () => {
  let meta: SessionMeta = { ...META, archived: true };
  const { sessions, vorq } = openWorkbench({ "sessions/list": () => ({ sessions: [meta] }) });
  await sessions.readList();
  // A pushed list with an id from the archive leads to a complete read. If the answer still said
  // archived, that read would put the session back there.
  meta = META;
  vorq.play.push({ kind: "sessions-changed", sessions: [meta] });
  await vi.waitFor(() => expect([sessions.list.value, sessions.archived.value]).toEqual([[META], []]));
});

test("what is written for the next session stays while the last one starts, and after", async () => {
  let begin = () => {};
  const begun = new Promise<void>((resolve) => (begin = resolve));
  const { conversation, layout, sessions } = openWorkbench({
    ...many,
    "agent/start": () => begun.then(() => ({ sessionId: "s1" })),
  });
  const first = sessions.draft();
  write(first, "First");
  first.permissionMode.value = "bypass";
  const sent = conversation.send(first);
  // The first session is starting now, so `draft()` makes another one. Its unset permission mode
  // shows that "bypass" was not carried over.
  const next = sessions.draft();
  expect(next.permissionMode.value).toBeUndefined();
  write(next, "Second");
  write(first, "and then");
  // Both sessions still have no id. The starting one stores its text under its draft id, which
  // leaves the empty key to the next one; with one key for both, "and then" would replace
  // "Second".
  expect(layout.draftOf("").text).toBe("Second");
  begin();
  await sent;
  expect([layout.draftOf("").text, layout.draftOf("s1").text]).toEqual(["Second", "and then"]);
});

test("what is written right after a session's first request stays as it is when the session gets its id", async () => {
  const { conversation, host, layout, sessions, vorq } = openWorkbench({
    ...many,
    "agent/start": () => new Promise(() => {}),
  });
  const session = sessions.draft();
  write(session, "First");
  // The start is never answered, so the session can get its id only from the pushes below.
  void conversation.send(session);
  const attachments = [{ path: "/a.png", width: 1, height: 1 }];
  session.writing.value = { ...NOTHING_WRITTEN, text: "and then", attachments };
  const { draftId } = session;
  // Both arrive within one frame.
  vorq.play.push({ kind: "session-adopted", draftId, sessionId: "s1", turnId: "t" });
  // The list names the draft id as a former id of s1 while the text may still be stored there.
  // `followIds` must see that this text is the session's own; given back, it would stand in the
  // console twice, as "and then" joined to "and then".
  vorq.play.push({ kind: "sessions-changed", sessions: [{ ...META, formerIds: [draftId] }] });
  host.settle();
  expect(session.writing.value).toMatchObject({ text: "and then", attachments });
  expect(layout.draftOf("s1")).toMatchObject({ text: "and then", attachments });
  expect([...layout.writtenFor()]).toEqual(["s1"]);
});

test("texts go along to the id that a session got after the page had ended, shown or not", async () => {
  const { layout, sessions } = openWorkbench({
    "sessions/list": {
      sessions: [
        { ...META, formerIds: ["old"] },
        { ...META, id: "s2", formerIds: ["older", "old 2"] },
      ],
    },
    "sessions/timeline": ({ sessionId }) => ({ entries: [user(0, `of ${sessionId}`)] }),
  });
  layout.keepDraft("old", { ...NOTHING_WRITTEN, text: "written anew" });
  layout.keepDraft("comments older", { ...NOTHING_WRITTEN, comments: ["a comment"] });
  layout.keepDraft("older", { ...NOTHING_WRITTEN, text: "for the second" });
  // The texts are stored before this, because a session takes over its stored text when it is
  // added. Only "old" is opened, so s1 is renamed as an open session, while the texts of s2 are
  // moved in the layout alone.
  const shownBefore = sessions.open("old");
  await sessions.readList();
  expect(sessions.open("s1")).toBe(shownBefore);
  expect(layout.draftOf("s1").text).toBe("written anew");
  expect(sessions.open("s2").writing.value.text).toBe("for the second");
  expect(layout.draftOf("comments s2").comments).toEqual(["a comment"]);
  expect([...layout.writtenFor()].toSorted()).toEqual(["s1", "s2"]);
  await vi.waitFor(() => expect(shown(shownBefore)).toEqual([["of s1"]]));
});

test("what is written beside a session goes along at once when the person goes back to an earlier request", () => {
  const { layout, sessions } = openWorkbench(many);
  layout.keepDraft("commit s1", { ...NOTHING_WRITTEN, text: "feat: prices" });
  // No list is read here: `nameSession` itself moves the texts from the former id to the new one,
  // so the result can be checked without waiting.
  sessions.name(sessions.open("s1"), "s2");
  expect([layout.draftOf("commit s2").text, layout.draftOf("commit s1").text]).toEqual(["feat: prices", ""]);
});

test("a page loaded anew while a session starts leaves the request there, and takes it back when that fails", async () => {
  const first = { ...NOTHING_WRITTEN, text: "Begin" };
  const activity = { state: "running" as const, unseen: false, label: "", icon: null, summary: "" };
  const { layout, send, sessions, vorq, host } = openWorkbench({
    ...many,
    "app/shell/activity": { activities: { "draft-1": activity, "draft-2": activity } },
  });
  // The host reports activity for the first two drafts only. The third has none, so its request
  // counts as never begun and returns to the console.
  for (const draftId of ["draft-1", "draft-2", "draft-3"]) {
    layout.keepFollowUps(draftId, [first]);
    layout.keepDraft(draftId, { ...NOTHING_WRITTEN, text: `since ${draftId}` });
  }
  await sessions.refresh(true);
  const console = sessions.draft();
  expect(console.writing.value.text).toBe("Begin\n\nsince draft-3");
  vorq.play.push({ kind: "session-adopted", draftId: "draft-1", sessionId: "s1", turnId: "t" });
  host.settle();
  expect(sessions.open("s1").writing.value.text).toBe("since draft-1");
  expect(sessions.open("s1").followUps.value).toEqual([]);
  await send("draft-2", { type: "done" });
  // What comes back is put before what the console already holds, and within it the request stands
  // before the text written since.
  expect(console.writing.value.text).toBe("Begin\n\nsince draft-2\n\nBegin\n\nsince draft-3");
});

test("one more session than are kept still gets its events, and so does one that Back leads to", () => {
  const { go, sessions } = openWorkbench(many);
  for (const id of ids) go.toSession(id);
  // Nineteen steps lead from s19 back to s0, which is no longer among the latest 12. The session
  // shown must be the one found by its id, or events would reach a different object.
  for (let steps = 1; steps < ids.length; steps++) go.back();
  const place = go.place.value;
  expect(place.tab === "agent" && [place.session.id.value, sessions.byKey("s0") === place.session]).toEqual([
    "s0",
    true,
  ]);

  // Unsent text keeps a session from resting, so none of these can be let go. The one being opened
  // must not be dropped in their place, although the limit is exceeded.
  for (const id of ids) write(sessions.open(id), "unsent");
  const another = sessions.open("another");
  expect(sessions.byKey("another")).toBe(another);
});

test("a request that is long on its way, and then fails, stands in the console again", async () => {
  const clock = vi.spyOn(Date, "now").mockReturnValue(1);
  onTestFinished(() => clock.mockRestore());
  const { conversation, sessions } = openWorkbench({
    "sessions/timeline": { entries: [user(0, "First")] },
    "agent/start": async (_, play) => {
      // The run seems 59,999 ms old, far beyond the 5,000 ms of `RUN_GRACE_MS`. What keeps
      // `endMissedRun` from ending it is that the request still stands in `session.sent`.
      clock.mockReturnValue(60_000);
      play.push({ kind: "sessions-changed", sessions: [META] });
      await play.wait(20);
      throw new Error("The connection is gone.");
    },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Second");
  await conversation.send(session);
  expect([shown(session), session.writing.value.text]).toEqual([[["First"]], "Second"]);
});

test("a session that was left behind shows what it missed while the page stood still", async () => {
  // The answer copies this array, so an entry added later shows up only in the next reading.
  const entries: TimelineItem[] = [];
  const { layout, sessions } = openWorkbench({
    ...many,
    "sessions/timeline": () => ({ entries: [...entries] }),
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // With s1 in no pane and nothing waiting in it, the refresh may put off its reading until it is
  // opened again.
  layout.panes.value = ["s2"];
  entries.push({ kind: "user", text: "Missed", partId: "u", turnIndex: 0 });
  await sessions.refresh(true);
  sessions.open("s1");
  await vi.waitFor(() => expect(session.turns.value).toHaveLength(1));
});

test("when a host is back, only the conversations that are shown or in which something waits are read at once", async () => {
  const read: string[] = [];
  const { layout, send, sessions } = openWorkbench({
    ...many,
    "sessions/timeline": ({ sessionId }) => {
      read.push(sessionId);
      return { entries: [] };
    },
  });
  const opened = ["s1", "s2", "s3"].map(sessions.open);
  await vi.waitFor(() => expect(opened.every(({ history }) => history.value === "read")).toBe(true));
  layout.panes.value = ["s1"];
  write(sessions.open("s2"), "unsent");
  // The array is emptied in place, because the answer above goes on adding to this same one.
  read.length = 0;
  // s3 comes first but is missing from the result: it is neither shown nor written in. s2 has
  // unsent text and s1 is in a pane, so both are read at once.
  for (const id of ["s3", "s2", "s1"]) await send(id, { type: "timeline-invalidated" });
  expect(read).toEqual(["s2", "s1"]);
  sessions.open("s3");
  expect(read).toEqual(["s2", "s1", "s3"]);
});

test("whoever comes back to the window reads a conversation again only when another program went on with it", async () => {
  let updatedAt = 1;
  let status: "idle" | "running" = "idle";
  const list = () => [{ ...META, status, updatedAt }];
  const read = vi.fn(() => ({ entries: [] }));
  const answers = { "sessions/list": () => ({ sessions: list() }), "sessions/timeline": read };
  const { layout, sessions, vorq } = openWorkbench(answers, {}, (run) => run());
  await sessions.refresh(true);
  layout.panes.value = ["s1"];
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const readAgain = async () => {
    // Earlier readings are forgotten, so the count covers this refresh alone.
    read.mockClear();
    await sessions.refresh(false);
    return read.mock.calls.length;
  };
  expect(await readAgain()).toBe(0);
  const tell = (event: AgentEvent) => vorq.play.push({ kind: "agent-event", key: "s1", event });
  tell({ type: "status", status: "running" });
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  // The page follows this run by its events, so `takeMeta` takes the time 2 as already shown and
  // no reading is needed.
  [status, updatedAt] = ["running", 2];
  expect(await readAgain()).toBe(0);
  tell({ type: "status", status: "done" });
  [status, updatedAt] = ["idle", 3];
  // This first list after the end still belongs to the followed run: 3 is noted as shown, and only
  // then does the following stop.
  vorq.play.push({ kind: "sessions-changed", sessions: list() });
  expect(await readAgain()).toBe(0);
  // Nobody follows the session any more, so 4 differs from the noted 3 and it is read once. That
  // reading notes 4, and the next refresh finds nothing new.
  updatedAt = 4;
  expect(await readAgain()).toBe(1);
  expect(await readAgain()).toBe(0);
});
