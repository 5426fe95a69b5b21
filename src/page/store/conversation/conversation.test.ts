/*
 * Exercises a conversation's sending, stopping, editing and mode changes against a simulated host
 * whose answers are set per method, as plain values or as functions that may push agent events and
 * wait before they answer. The tests drive a session, then compare its signals with the requests
 * the host has recorded. Order is what most of them are about: a promise from `send` or `edit` is
 * held while something else happens, and is awaited before the outcome is checked. Where a turn
 * number matters, the history usually has to be read first, since the number continues from the
 * turns in it. Pushing `done` ends the running turn, which lets a waiting text go out.
 */
import { expect, test, vi } from "vitest";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import type { SkillListing } from "../../../shared/skills/skill-requests.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { agentEvent, type Recording } from "../../host/recording.ts";
import { nextMode } from "../session/session.ts";
import { answer, done, META, openWorkbench, running, shown, user, write } from "../workbench.fixture.ts";
import { NOTHING_WRITTEN } from "../writing/writing.ts";

test("a new session keeps everything that comes under its draft and under its id", async () => {
  const { sessions, conversation, send, vorq, requests } = openWorkbench({
    "agent/start": async ({ draftId }, play) => {
      // Both events are pushed under the draft's id while the start is still unanswered, so the
      // session has to take them before it has an id of its own.
      play.push(agentEvent(draftId, running));
      play.push(agentEvent(draftId, { type: "assistant-delta", partId: "p", text: "One " }));
      await play.wait(5);
      return { sessionId: "new" };
    },
  });
  const session = sessions.draft();
  write(session, "  Begin  ");
  // Held rather than awaited, because the next check is about what `send` does before the host
  // answers: the console is already empty and the session counts as running.
  const sent = conversation.send(session);
  expect([session.writing.value.text, session.status.value]).toEqual(["", "running"]);
  await sent;
  // By now the answer has named the session "new" too. Hearing the same id a second time must
  // leave one session, not make another.
  vorq.play.push({ kind: "session-adopted", draftId: session.draftId, sessionId: "new", turnId: "t" });
  await send("new", { type: "assistant-delta", partId: "p", text: "two" });
  // The draft's id still leads to the session after it has its real one. The two deltas share the
  // part "p", so they read as one answer, "One two", and this tool call follows it in the same
  // turn.
  await send(session.draftId, { type: "tool-start", callId: "c", name: "read", args: {} });

  expect(sessions.byKey("new")).toBe(session);
  expect(shown(session)).toEqual([["Begin", "answer: One two", "read: …"]]);
  expect(requests("agent/start")).toMatchObject([{ cwd: "", prompt: "Begin", mode: "build", turnIndex: 0 }]);
  // Once a session has begun it is no longer the draft: the next call hands out a fresh one, so
  // what is written there can't end up in this conversation.
  expect(sessions.draft()).not.toBe(session);

  // Without the end of the first turn, "Go on" would wait as a follow-up and no second start would
  // be requested.
  await send("new", ...done);
  write(session, "Go on");
  await conversation.send(session);
  // Under its draft's id it would count as another new session.
  expect(requests("agent/start").at(-1)).toMatchObject({ draftId: "new", sessionId: "new" });
});

test("a request that begins with a path is a request, also where there are no skills", async () => {
  const { projects, sessions, conversation, requests } = openWorkbench({
    "skills/list": () => {
      // The text begins with a slash, so it could be a call of a skill. The failing list must
      // neither stop the request nor show up in its prompt.
      throw new Error("This feature is not available in this version yet.");
    },
    "agent/start": { sessionId: "new" },
  });
  const session = sessions.draft();
  projects.choose(session, "/work");
  write(session, "/etc/hosts is wrong, please list the files");
  await conversation.send(session);
  expect(requests("agent/start")).toMatchObject([{ prompt: "/etc/hosts is wrong, please list the files" }]);
});

test("a skill is called by its name or by its id, with or without a project; anything else is text", async () => {
  // One skill's name is the beginning of the other's, which is what makes the longer match below
  // worth checking.
  const skills = [
    { id: "global/agents/plan", name: "plan" },
    { id: "global/agents/trip", name: "Plan a trip" },
  ] as SkillListing[];
  const { projects, sessions, conversation, requests } = openWorkbench({
    "skills/list": { skills },
    "skills/prompt": ({ name, args }) => ({ prompt: `${name}: ${args}` }),
    "agent/start": { sessionId: "new" },
  });
  for (const [folder, text, prompt] of [
    ["/work", "@global/agents/plan the move", "global/agents/plan: the move"],
    ["/work", "@src/plan the move", "@src/plan the move"],
    ["", "/PLAN the move", "plan: the move"],
    ["", "$plan", "plan: "],
    ["/work", "/plan a trip\nto Rio", "Plan a trip: to Rio"],
    ["/work", "$planet is not set", "$planet is not set"],
  ] as const) {
    // The session of the row before has begun, so this is a new one each time, and its folder can
    // be chosen afresh.
    const session = sessions.draft();
    projects.choose(session, folder);
    write(session, text);
    await conversation.send(session);
    expect(requests("agent/start").at(-1)).toMatchObject({ prompt });
  }
});

test("what the agent never got stands in the console again, whoever stopped it", async () => {
  const { sessions, conversation, send, vorq } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": { entries: [user(0, "First"), answer("Done.")], unsent: [] },
  });
  const session = sessions.open("s1");
  // The stored entries hold turn 0. The text sent next has to become turn 1, the number under
  // which the host returns it below.
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Second");
  await conversation.send(session);
  await send(
    "s1",
    { type: "request-returned", request: { text: "Second", turnIndex: 1 } },
    { type: "status", status: "cancelled" },
  );
  // The returned turn is gone from the conversation and its text is back in the console, so it is
  // in one place and not in both.
  expect([shown(session), session.writing.value.text]).toEqual([[["First", "answer: Done."]], "Second"]);
  // A returned request waits for the person; sending it again by itself would make a second call
  // here.
  expect(vorq.calls.filter(({ method }) => method === "agent/start")).toHaveLength(1);
  // Only the hook's step says why the request was refused.
  write(session, "Third");
  await conversation.send(session);
  await send(
    "s1",
    { type: "tool-start", callId: "h", name: "plugin_hook", args: {} },
    { type: "tool-end", callId: "h", name: "plugin_hook", output: "Not today.", isError: true },
    { type: "request-returned", request: { text: "Third", turnIndex: 1 } },
    { type: "error", message: "The hook failed." },
    { type: "status", status: "error" },
  );
  // This turn stays, though its text has gone back to the console and left the request empty,
  // because the hook's step in it carries the reason. In the case above nothing had happened in
  // the turn, so it vanished whole.
  expect(shown(session)[1]).toEqual(["", "plugin_hook: Not today.", "failed"]);
  // A window that was killed while saving has stored the beginning of the text.
  write(session, "Thi");
  // The console holds "Thi", which is the beginning of the returned "Third". The result has to be
  // "Third" alone, not the two texts joined by an empty line as happens with unrelated texts.
  session.writtenAt = 1;
  await send("s1", { type: "request-returned", request: { text: "Third", turnIndex: 1 } });
  expect(session.writing.value.text).toBe("Third");
});

test("a stop that reaches the host before the request does is told again", async () => {
  const order: string[] = [];
  let begin = () => {};
  // The executor runs at once, so `begin` is the real resolver before the workbench is opened. The
  // empty function above only gives the variable a value until then.
  const begun = new Promise<void>((resolve) => (begin = resolve));
  const { sessions, conversation } = openWorkbench({
    "agent/start": async () => {
      await begun;
      order.push("started");
      return { sessionId: "new" };
    },
    "agent/cancel": ({ sessionId }) => {
      // Notes whether the stop named the session's final id. A stop under any other id gives
      // "stopped false".
      order.push(`stopped ${sessionId === "new"}`);
      return {};
    },
  });
  const session = sessions.draft();
  write(session, "Begin");
  const sent = conversation.send(session);
  await vi.waitFor(() => expect(session.status.value).toBe("running"));
  // Gives the request time to leave for the host. The stop then goes out while the start is still
  // held by `begun`, so the host has nothing under "new" that it could stop.
  await new Promise((resolve) => setTimeout(resolve, 5));
  await conversation.stop(session);
  begin();
  await sent;
  // The first stop came too early to have an effect. Once the answer brings the id "new", the stop
  // has to be repeated under it, or the agent would go on working after the person stopped it.
  expect(order).toEqual(["stopped false", "started", "stopped true"]);
});

test("a new session can be stopped while it waits for the branches of a large folder", async () => {
  const { sessions, conversation, requests } = openWorkbench({ "agent/start": { sessionId: "new" } });
  const session = sessions.draft();
  write(session, "Begin");
  let tell = () => {};
  // `send` waits for this promise before it asks the host to start, which opens a stretch of time
  // in which the session runs for the person but no request exists yet.
  const branches = new Promise<undefined>((resolve) => (tell = () => resolve(undefined)));
  const sent = conversation.send(session, branches);
  await new Promise((resolve) => setTimeout(resolve, 5));
  await conversation.stop(session);
  // Released only after the stop, so `send` has to notice the stop when it resumes rather than go
  // on to the start.
  tell();
  await sent;
  // Nothing had reached the host, so no start may be recorded, and the text goes back to the
  // console instead of being lost.
  expect([session.writing.value.text, requests("agent/start")]).toEqual(["Begin", []]);
});

test("a request that cannot start goes back to the console with the reason", async () => {
  // The same failure is told twice: by these events and by the rejected request. It must be
  // handled once, whichever of the two the page sees first.
  const failed: AgentEvent[] = [
    ...[running, { type: "error", message: "No credential." } as const],
    ...[{ type: "status", status: "error" } as const, { type: "done" } as const],
  ];
  const answers: Recording["answers"] = {
    "agent/start": ({ draftId }, play) => {
      for (const event of failed) play.push(agentEvent(draftId, event));
      throw new Error("No credential.");
    },
  };
  // The answer arrives before the frame in which earlier pushes are delivered.
  const { sessions, conversation, host } = openWorkbench(answers, {}, () => undefined);
  const session = sessions.draft();
  write(session, "Begin");
  const sent = conversation.send(session);
  // The console was emptied by the send, so this text is new. It must survive the return of
  // "Begin", which is put before it with an empty line between.
  write(session, "typed since");
  await sent;
  // Delivers the events that were held back, after the failure has been dealt with. Coming late,
  // they must not set the status to "error" or bring the removed turn back.
  host.settle();
  expect(session.writing.value.text).toBe("Begin\n\ntyped since");
  expect([session.problem.value, session.status.value, shown(session)]).toEqual([
    "No credential.",
    "idle",
    [],
  ]);
});

test("a request that can't start comes back also when another one has taken its number meanwhile", async () => {
  // This list is added to later. The host's answer copies it on each reading, so a reading shows
  // the state of that moment.
  const entries = [user(0, "First")];
  let fail: (reason: Error) => void = () => {};
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": () => new Promise((_, refuse) => (fail = refuse)),
    "sessions/timeline": () => ({ entries: [...entries] }),
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const sent = conversation.sendText(session, "Second");
  // `fail` is the empty function until the host has been asked. Calling it before this point would
  // do nothing and leave `sent` pending.
  await vi.waitFor(() => expect(requests("agent/start")).toHaveLength(1));
  // Takes turn number 1, the same one that "Second" was sent with.
  entries.push(user(1, "A scheduled task"));
  await send("s1", { type: "timeline-invalidated" });
  // Makes sure the page has the scheduled request as turn 1 before the start fails. Going by the
  // number alone, the failure would then meet a request that isn't the one that failed.
  await sessions.readHistory(session);
  fail(new Error("The connection was lost."));
  await sent;
  expect(session.writing.value.text).toBe("Second");
});

test("what was added to a new session's first request returns with it when that can't start", async () => {
  // A first request can come back in two ways: with a `request-returned` event before the error,
  // or with the error alone. Both have to give the same text, so the event and the error together
  // must not return "Begin" twice.
  for (const isReturned of [false, true]) {
    const { sessions, conversation, layout } = openWorkbench({
      "agent/start": async ({ draftId }, play) => {
        await play.wait(5);
        const request = { text: "Begin", turnIndex: 0 };
        if (isReturned) play.push(agentEvent(draftId, { type: "request-returned", request }));
        throw new Error("The host is away.");
      },
    });
    const session = sessions.draft();
    write(session, "Begin");
    const sent = conversation.send(session);
    write(session, "And this");
    // The start is still unanswered, so this text can't go out and waits among the follow-ups.
    // With no session to follow up in after the failure, it has to return along with the first
    // one.
    await conversation.send(session);
    expect(session.followUps.value).toMatchObject([{ text: "And this" }]);
    await sent;
    expect([session.writing.value.text, session.followUps.value]).toEqual(["Begin\n\nAnd this", []]);
    // The copy kept in the layout has to agree with the console, since it is what remains of the
    // text when the page is loaded anew.
    expect(layout.draftOf("").text).toBe("Begin\n\nAnd this");
  }
});

test("a new session whose stopped request was followed by another at once stays one session", async () => {
  // Holds the rejecting function of each start in the order of the requests, so that the first can
  // be refused after the second has been made.
  const starts: ((error: Error) => void)[] = [];
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": () => new Promise((_, refuse) => void starts.push(refuse)),
    "agent/cancel": {},
  });
  const session = sessions.draft();
  const stopped = conversation.sendText(session, "A slip");
  await vi.waitFor(() => expect(starts).toHaveLength(1));
  await conversation.stop(session);
  // The session has no id of its own yet, so its end is told under the draft's id. It frees the
  // session for the next text while the first start is still open.
  await send(session.draftId, { type: "status", status: "cancelled" });
  void conversation.sendText(session, "Begin");
  await vi.waitFor(() => expect(starts).toHaveLength(2));
  // Fills the next draft. If the late refusal below were taken for a failure of the whole session,
  // its text would be mixed into this one.
  write(sessions.draft(), "Something else");
  // Refuses the request that was stopped, not the one that is running. Its failure is settled
  // business and must touch neither the status nor the turn of "Begin".
  starts[0]?.(new Error("Agent startup was stopped."));
  await stopped;
  expect([session.status.value, shown(session)]).toEqual(["running", [["Begin"]]]);
  // The refusal is not shown as a problem, as it follows from the person's own stop, and the next
  // draft keeps just what was written in it.
  expect([session.problem.value, sessions.draft().writing.value.text]).toEqual([null, "Something else"]);
  // A last proof that the second start still counts as running: this text waits, and the number of
  // starts stays at two.
  await conversation.sendText(session, "And this");
  expect(requests("agent/start")).toHaveLength(2);
  expect(session.followUps.value).toMatchObject([{ text: "And this" }]);
});

test("the text of a session that can't start joins the one that is written for the next", async () => {
  const { sessions, conversation, layout, panes } = openWorkbench({
    "agent/start": async (_, play) => {
      await play.wait(5);
      throw new Error("The host is away.");
    },
  });
  const session = sessions.draft();
  // Differs from the next draft's mode, so that the last check can tell whose mode has been kept.
  session.mode.value = "plan";
  write(session, "Begin");
  const sent = conversation.send(session);
  write(session, "And this");
  await conversation.send(session);
  // The first session has begun, so this is a second one, which now holds the place of the draft.
  const next = sessions.draft();
  write(next, "Something else");
  await sent;
  // The failed session gives way: the next one stays the draft and is the one session left in the
  // panes.
  expect([sessions.draft(), panes.sessions.value]).toEqual([next, [next]]);
  // The texts are joined in the order in which they were meant to be sent: the request, what was
  // to follow it, then what the next session already held.
  expect(next.writing.value.text).toBe("Begin\n\nAnd this\n\nSomething else");
  expect(layout.draftOf("").text).toBe(next.writing.value.text);
  // The reason moves to the session that now holds the text, since the failed one is out of sight.
  // The mode "plan" does not come along: the person has already set up the next session in its own
  // way.
  expect([next.problem.value, next.mode.value]).toEqual(["The host is away.", "build"]);
});

test("a session that can't start takes the place of the next one if nothing was written for that", async () => {
  const { sessions, conversation, layout, panes } = openWorkbench({
    "agent/start": async (_, play) => {
      await play.wait(5);
      throw new Error("The host is away.");
    },
  });
  const session = sessions.draft();
  // A choice that belongs to the session itself. It shows below whether the very same session has
  // come back, or just its text.
  session.permissionMode.value = "always-ask";
  write(session, "Begin");
  const sent = conversation.send(session);
  panes.show(sessions.draft());
  // Guards the premise: the empty next session has the focus, so its return to the first one at
  // the end is a real change.
  expect(panes.focused.value).not.toBe(session);
  await sent;
  // Nothing would be lost with the empty draft, so the failed session becomes the draft again and
  // gets the focus back, with its permissions as well as its text.
  expect([sessions.draft(), panes.focused.value]).toEqual([session, session]);
  expect([session.writing.value.text, session.permissionMode.value]).toEqual(["Begin", "always-ask"]);
  expect(layout.draftOf("")).toMatchObject({ text: "Begin", permissionMode: "always-ask" });
});

test("a session's permissions go on in a branch, also those that were chosen while it began", async () => {
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": async (_, play) => {
      await play.wait(5);
      return { sessionId: "new" };
    },
    "agent/branch": { sessionId: "twin" },
    "sessions/timeline": { entries: [user(0, "Begin")], permissionMode: "always-ask" },
  });
  const session = sessions.draft();
  write(session, "Begin");
  const sent = conversation.send(session);
  // Chosen while the start is under way, so there is no id yet under which the host could store
  // it.
  await conversation.setModes(session, { permissionMode: "always-ask" });
  await sent;
  // Exactly one request, under the id that the start has brought. A request under the draft's id,
  // or none at all, would fail here.
  expect(requests("sessions/setModes")).toMatchObject([{ sessionId: "new", permissionMode: "always-ask" }]);
  const twin = await conversation.branch(session, 0);
  // The branch goes on with the stricter permissions instead of falling back to a default.
  expect(twin?.permissionMode.value).toBe("always-ask");
});

test("a model that is chosen while a session begins holds for its next request", async () => {
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": async (_, play) => {
      await play.wait(5);
      return { sessionId: "new" };
    },
    "sessions/setModel": {},
  });
  const session = sessions.draft();
  write(session, "Begin");
  const sent = conversation.send(session);
  // Waits until the start has left. The model chosen next can't be part of that request and has to
  // be told separately.
  await vi.waitFor(() => expect(requests("agent/start")).toHaveLength(1));
  await conversation.setModel(session, "atlas");
  await sent;
  // Compared strictly: one request, sent after the session has its id and with nothing but that id
  // and the model in it.
  expect(requests("sessions/setModel")).toEqual([{ sessionId: "new", model: "atlas" }]);
});

test("of two models chosen while a session begins, the second one holds, also when the host has named it in between", async () => {
  const { sessions, conversation, requests, send, vorq } = openWorkbench({
    "agent/start": async (_, play) => {
      // Long enough for both choices and the adoption between them to happen before the start is
      // answered.
      await play.wait(20);
      return { sessionId: "new" };
    },
    "sessions/setModel": {},
  });
  const session = sessions.draft();
  const sent = conversation.sendText(session, "Begin");
  await vi.waitFor(() => expect(requests("agent/start")).toHaveLength(1));
  await conversation.setModel(session, "atlas");
  // Gives the session its id before the start is answered. The first choice was made without an id
  // and the second is made with one, so they may reach the host by different ways.
  vorq.play.push({ kind: "session-adopted", draftId: session.draftId, sessionId: "new", turnId: "t" });
  await send("new", running);
  await conversation.setModel(session, "sonda");
  await sent;
  // The last request decides what the host keeps. If the waiting "atlas" went out after "sonda",
  // the older choice would win.
  expect(requests("sessions/setModel").at(-1)).toEqual({ sessionId: "new", model: "sonda" });
});

test("planning that is chosen while the host takes a request is not lost with what that stores", async () => {
  let stored = "build";
  const { sessions, conversation } = openWorkbench({
    "agent/start": async ({ mode }, play) => {
      await play.wait(5);
      // The host stores the mode of the request when it answers, 5 ms after it was asked, and so
      // overwrites whatever was stored in between.
      stored = mode;
      return { sessionId: "s1" };
    },
    "sessions/setModes": ({ mode }) => {
      stored = mode;
      return {};
    },
    "sessions/timeline": { entries: [] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const sent = conversation.sendText(session, "Build it");
  await conversation.setModes(session, { mode: "plan" });
  await sent;
  // A "plan" stored at once would be replaced by the "build" of the request a moment later. The
  // choice holds because the host is told of it, in the end, after it has taken the request.
  expect(stored).toBe("plan");
});

test("planning that is chosen while a remote host can't be reached holds once it is back", async () => {
  const { sessions, conversation, send } = openWorkbench({
    "sessions/setModes": () => Promise.reject(new Error("No connection.")),
    "sessions/timeline": { entries: [], mode: "build" },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  await conversation.setModes(session, { mode: "plan" });
  // The way a page learns that it may have missed something: the conversation is read again, and
  // the answer still says "build", as the host never got the choice.
  await send("s1", { type: "timeline-invalidated" });
  await sessions.readHistory(session);
  // What the person chose and the host could not store outranks the mode in the answer.
  expect(session.mode.value).toBe("plan");
});

test("no plan is promised of the agent in the cloud, which only works", async () => {
  const { sessions, conversation, projects } = openWorkbench({ "agent/start": { sessionId: "new" } });
  const session = sessions.draft();
  // Both the session and, below, the text itself ask for a plan, so both sources have to be
  // overruled for this folder.
  session.mode.value = "plan";
  projects.choose(session, CLOUD_FOLDER);
  // As a text that could not be started elsewhere.
  session.writing.value = { ...NOTHING_WRITTEN, text: "Begin", mode: "plan" };
  await conversation.send(session);
  // The turn is shown with the mode in which it is really carried out, so nobody waits for a plan
  // that won't come.
  expect(session.turns.value).toMatchObject([{ request: { text: "Begin", mode: "build" } }]);
});

test("a text for later goes out when the turn is done, and waits for the person when it was stopped", async () => {
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": { entries: [user(0, "First")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Second");
  await conversation.send(session);
  // Both are sent during the running turn, so they line up behind it in this order.
  for (const text of ["Third", "Fourth"]) {
    write(session, text);
    await conversation.send(session);
  }
  expect(session.followUps.value.map(({ text }) => text)).toEqual(["Third", "Fourth"]);

  // The end of one turn lets out one text. "Third" starts a turn of its own, and "Fourth" has to
  // wait for the end of that.
  await send("s1", ...done);
  await vi.waitFor(() => expect(requests("agent/start")).toHaveLength(2));
  expect(requests("agent/start")).toMatchObject([
    { sessionId: "s1", prompt: "Second", turnIndex: 1 },
    { prompt: "Third", turnIndex: 2 },
  ]);
  // A stopped turn ends with `done` as well, but the status before it says that the person stepped
  // in. "Fourth" therefore stays where it is, and no third start is made.
  await send("s1", { type: "status", status: "cancelled" }, { type: "done" });
  expect(requests("agent/start")).toHaveLength(2);
  expect(session.followUps.value).toHaveLength(1);
});

test("a text that meets a subagent's result on its way to the agent follows it", async () => {
  // Switches the simulated host between taking a request and answering that the agent is already
  // at work with something else.
  let isAtWork: true | undefined;
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": (_, play) => {
      if (!isAtWork) return { sessionId: "s1" };
      // The agent reports by itself, without a request. Its text arrives together with the answer
      // that turns the person's request down for now.
      play.push(agentEvent("s1", { type: "assistant-message", partId: "r", text: "It found" }));
      return { sessionId: "s1", isAtWork };
    },
    "sessions/timeline": () => ({ entries: isAtWork ? [user(0, "First")] : [] }),
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  for (const text of ["First", "Second", "Third"]) {
    write(session, text);
    await conversation.send(session);
  }
  isAtWork = true;
  // Ends the turn of "First", so "Second" is sent and meets the agent at work. It must go back to
  // the front of the queue, which then holds two texts again.
  await send("s1", ...done);
  await vi.waitFor(() => expect(session.followUps.value).toHaveLength(2));
  // Being put off is no failure: the session goes on running, no problem is shown and the text
  // does not land in the console.
  expect([session.status.value, session.problem.value, session.writing.value.text]).toEqual([
    "running",
    null,
    "",
  ]);
  // The agent's words belong to the last turn that was really asked for. The turn that was
  // prepared for "Second" has to be gone.
  expect(shown(session)).toEqual([["First", "answer: It found"]]);

  isAtWork = undefined;
  await send("s1", ...done);
  await vi.waitFor(() => expect(session.followUps.value.map(({ text }) => text)).toEqual(["Third"]));
  // The number is 1 again, although an earlier attempt had already used it, because that attempt
  // has left no turn behind.
  expect(requests("agent/start").at(-1)).toMatchObject({ prompt: "Second", turnIndex: 1 });
});

test.each(["is at work", "has ended"])(
  "a text that meets a scheduled request, which %s, follows it",
  async (how) => {
    const entries = [user(0, "First")];
    const { sessions, conversation, send, requests } = openWorkbench({
      "agent/start": async (_, play) => {
        // From the second attempt on, the scheduled entry is in the list and the host takes the
        // request.
        if (entries.length > 1) return { sessionId: "s1" };
        entries.push(user(1, "Scheduled"));
        // Here the scheduled turn is over before the page hears that it was in the way. No further
        // `done` will come, so waiting for one would keep the text back for good.
        if (how === "has ended") for (const event of done) play.push(agentEvent("s1", event));
        await play.wait(1);
        return { sessionId: "s1", isAtWork: true };
      },
      "sessions/timeline": () => ({ entries }),
    });
    const session = sessions.open("s1");
    await vi.waitFor(() => expect(session.history.value).toBe("read"));
    write(session, "Mine");
    await conversation.send(session);
    if (how === "is at work") {
      // The scheduled request has to be in sight before it ends, read from the timeline, since the
      // page did not send it.
      await vi.waitFor(() => expect(shown(session)).toEqual([["First"], ["Scheduled"]]));
      await send("s1", ...done);
    }
    await vi.waitFor(() => expect(requests("agent/start")).toHaveLength(2));
    // "First" is turn 0 and "Scheduled" is turn 1, so the text goes out as 2 and not with the
    // number 1 of its first attempt.
    expect(requests("agent/start").at(-1)).toMatchObject({ prompt: "Mine", turnIndex: 2 });
    expect(shown(session)).toEqual([["First"], ["Scheduled"], ["Mine"]]);
  },
);

test("a text that meets the end of such a turn is sent again at once", async () => {
  let starts = 0;
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": async (_, play) => {
      // The first call raises the count to 1 and is told that the agent is at work; the second
      // finds 2 and is taken.
      if (++starts > 1) return { sessionId: "s1" };
      for (const event of done) play.push(agentEvent("s1", event));
      // Lets the events that end the turn come before the answer that speaks of it as running.
      await play.wait(1);
      return { sessionId: "s1", isAtWork: true };
    },
    "sessions/timeline": { entries: [user(0, "First")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Second");
  await conversation.send(session);
  // Awaiting the one `send` is enough for both starts: the text is sent again without an event
  // that would prompt it, and it appears once.
  expect([requests("agent/start").length, session.status.value, shown(session)]).toEqual([
    2,
    "running",
    [["First"], ["Second"]],
  ]);
});

test("a text delivered at once joins the running turn, or starts one that has just ended", async () => {
  let hasEnded = false;
  const { sessions, conversation, send, requests } = openWorkbench(
    {
      "agent/start": { sessionId: "s1" },
      "sessions/timeline": { entries: [] },
      "agent/steer": async (_, play) => {
        if (!hasEnded) return { accepted: true };
        // The turn ends while the text is on its way into it. The page sees the end first and the
        // refusal after it.
        for (const event of done) play.push(agentEvent("s1", event));
        await play.wait(1);
        throw new Error("The turn ended before it could take the message.");
      },
    },
    { followUpBehavior: "interrupt" },
  );
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "First");
  await conversation.send(session);
  write(session, "Second");
  await conversation.send(session);
  // A text that joins a running turn still counts as a request with a number of its own, here 1
  // after the 0 of "First".
  expect(requests("agent/steer")).toMatchObject([{ prompt: "Second", mode: "build", turnIndex: 1 }]);
  await send("s1", { type: "assistant-message", partId: "p", text: "Both." });
  // What the agent says after taking the text is shown under that text, though it is one run for
  // the agent.
  expect(shown(session)).toEqual([["First"], ["Second", "answer: Both."]]);

  hasEnded = true;
  session.mode.value = "plan";
  write(session, "Third");
  await conversation.send(session);
  // "Third" could not join and starts a turn instead, with the mode chosen for it and the number
  // 2, as "Second" holds 1. The matching list has two entries, so "Second" was not started on top
  // of being delivered.
  expect(requests("agent/start")).toMatchObject([
    { prompt: "First" },
    { prompt: "Third", mode: "plan", turnIndex: 2 },
  ]);
});

test("a text written for other modes than those of the running turn waits for its end", async () => {
  const { sessions, conversation, send, requests } = openWorkbench(
    {
      "agent/start": { sessionId: "s1" },
      "sessions/timeline": { entries: [] },
      "agent/steer": ({ mode }) => {
        // The running turn was begun with "build", and this host takes nothing else into it.
        if (mode !== "build") throw new Error("The mode changed.");
        return { accepted: true };
      },
    },
    { followUpBehavior: "interrupt" },
  );
  const session = sessions.open("s1");
  await conversation.sendText(session, "First");
  session.mode.value = "plan";
  await conversation.sendText(session, "Second");
  // The refusal makes the text wait for the end of the turn rather than come back as a problem.
  expect(session.followUps.value).toMatchObject([{ text: "Second" }]);
  // Chosen for what the person writes next.
  session.mode.value = "build";
  await send("s1", ...done);
  // The text keeps the mode it was written for. Reading the session's mode at the time of sending
  // would give "build" here.
  await vi.waitFor(() =>
    expect(requests("agent/start").at(-1)).toMatchObject({ prompt: "Second", mode: "plan" }),
  );
});

test("a request for a plan stays one in a new session that begins with it", async () => {
  const { sessions, conversation } = openWorkbench({
    "agent/branch": { sessionId: "twin" },
    "sessions/timeline": ({ sessionId }) => ({
      entries: sessionId === "twin" ? [] : [{ ...user(0, "Remove it"), mode: "plan" }, answer("1. Look.")],
      mode: "build",
    }),
  });
  const session = sessions.open("s1");
  await sessions.readHistory(session);
  // Branches before turn 0, so the new session has no entries and the request itself goes to its
  // console to be changed.
  const twin = await conversation.branch(session, 0);
  // The mode comes from the request. The timeline says "build" for both sessions, which is merely
  // what was set last.
  expect(twin?.writing.value).toMatchObject({ text: "Remove it", mode: "plan" });
});

test.each([
  ["the person takes it back to change it", null],
  ["it can't be started and is back in the console", "The model is gone."],
])("a request for a plan that waits stays one when %s", async (_, problem) => {
  // While this is set the host refuses plans but takes "First", so the failure concerns the
  // waiting text alone.
  let isGone = true;
  const { sessions, conversation, requests, send } = openWorkbench({
    "agent/start": ({ mode }) => {
      if (mode === "plan" && isGone) throw new Error("The model is gone.");
      return { sessionId: "s1" };
    },
    "sessions/timeline": { entries: [] },
  });
  const session = sessions.open("s1");
  await conversation.sendText(session, "First");
  // Planning is on just while "Second" is sent and is switched off again. From then on, the only
  // trace of the plan is in the text that waits.
  await conversation.setModes(session, { mode: "plan" });
  await conversation.sendText(session, "Second");
  await conversation.setModes(session, { mode: "build" });
  // The two ways back into the console: the end of the turn sends the text and the host refuses
  // it, or the person takes it out of the queue while the turn still runs.
  if (problem) await send("s1", ...done);
  else for (const followUp of session.followUps.value) conversation.takeBack(session, followUp);
  await vi.waitFor(() => expect(session.writing.value.text).toBe("Second"));
  // The session itself stands at "build", yet the next request will be a plan, because the mode
  // returned with the text. A problem is shown only in the case that was refused.
  expect([nextMode(session), session.problem.value]).toEqual(["plan", problem]);
  isGone = false;
  // When the text was taken back, the first turn is still running. It has to end here, or the text
  // would be queued again instead of started.
  await send("s1", ...done);
  await conversation.send(session);
  expect(requests("agent/start").at(-1)).toMatchObject({ prompt: "Second", mode: "plan" });
  // So that the person can refine the plan.
  expect([nextMode(session), requests("sessions/setModes").at(-1)]).toMatchObject(["plan", { mode: "plan" }]);
});

test("a request for a plan stays one when another text comes back to it", async () => {
  const request = { text: "First", turnIndex: 0 };
  const { sessions, conversation } = openWorkbench({
    "agent/start": (_, play) => {
      play.push(agentEvent("s1", { type: "request-returned", request }));
      throw new Error("The model is gone.");
    },
    "sessions/timeline": { entries: [] },
  });
  const session = sessions.open("s1");
  await sessions.readHistory(session);
  // Written while nothing is running yet, and meant as a plan. The request that returns below was
  // for "build", so the two modes conflict.
  session.writing.value = { ...NOTHING_WRITTEN, text: "Second", mode: "plan" };
  await conversation.sendNow(session, { ...NOTHING_WRITTEN, text: "First", mode: "build" });
  // The joined text stays a request for a plan. Taking over "build" would let the agent carry out
  // what the person wanted planned first.
  expect(session.writing.value).toMatchObject({ text: "First\n\nSecond", mode: "plan" });
});

test("a text that waits is carried out, though the next one is to be a plan", async () => {
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": { entries: [] },
  });
  const session = sessions.open("s1");
  await conversation.sendText(session, "First");
  await conversation.sendText(session, "Second");
  // Set after "Second" was put in the queue, so it is meant for whatever is written next.
  session.mode.value = "plan";
  await send("s1", ...done);
  // Were the mode looked up at the end of the turn, the waiting text would be sent as a plan, and
  // work that was asked for would not be done.
  await vi.waitFor(() =>
    expect(requests("agent/start").at(-1)).toMatchObject({ prompt: "Second", mode: "build" }),
  );
});

test("a text written before the session's history has come is for the mode that this tells", async () => {
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": { entries: [], mode: "plan" },
  });
  // Deliberately sent without waiting for the history. The request has to hold until the timeline
  // has told "plan", since the mode known before is just a starting value.
  await conversation.sendText(sessions.open("s1"), "First");
  expect(requests("agent/start")).toMatchObject([{ prompt: "First", mode: "plan" }]);
});

test("a text delivered at once also joins a subagent's result that it meets on its way, before later texts", async () => {
  const { sessions, conversation, requests } = openWorkbench(
    {
      "agent/start": { sessionId: "s1", isAtWork: true },
      "agent/steer": { accepted: true },
      "sessions/timeline": { entries: [user(0, "First")] },
    },
    { followUpBehavior: "interrupt" },
  );
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  for (const text of ["Second", "Third"]) {
    write(session, text);
    await conversation.send(session);
  }
  // The start for "Second" was answered with the agent being at work, so the text is steered into
  // that work instead of queued. It has to be settled before "Third" goes, which keeps the order.
  expect(requests("agent/steer")).toMatchObject([{ prompt: "Second" }, { prompt: "Third" }]);
  expect(session.followUps.value).toEqual([]);
});

test("a text delivered at once to a session that still begins follows as soon as that has, before later texts", async () => {
  const { sessions, conversation, requests } = openWorkbench(
    {
      "agent/start": async (_, play) => {
        await play.wait(5);
        return { sessionId: "new" };
      },
      "agent/steer": { accepted: true },
    },
    { followUpBehavior: "interrupt" },
  );
  const session = sessions.draft();
  write(session, "First");
  // Held, so that "Second" is sent while the session has no id and there is no turn yet that it
  // could join.
  const begun = conversation.send(session);
  await conversation.sendText(session, "Second");
  await begun;
  await conversation.sendText(session, "Third");
  // "Second" was put off and "Third" was not, yet they arrive in the order of writing, because the
  // first is delivered as soon as the start is answered.
  expect(requests("agent/steer")).toMatchObject([{ prompt: "Second" }, { prompt: "Third" }]);
});

test("a text that its agent does not have yet stays in sight, and after a stop waits for the person", async () => {
  let stop = () => {};
  // The host refuses the delivery when this resolves, so the test decides what happens while the
  // text is still on its way.
  const stopped = new Promise<void>((resolve) => (stop = resolve));
  const { sessions, conversation, send, requests } = openWorkbench(
    {
      "agent/start": { sessionId: "s1" },
      "sessions/timeline": { entries: [] },
      "agent/steer": async () => {
        await stopped;
        throw new Error("The turn ended before it could take the message.");
      },
    },
    { followUpBehavior: "interrupt" },
  );
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "First");
  await conversation.send(session);
  write(session, "Second");
  const sent = conversation.send(session);
  // Neither the conversation nor the queue shows the text at this point, so `delivering` is what
  // keeps it visible.
  await vi.waitFor(() => expect(session.delivering.value).toMatchObject([{ text: "Second" }]));
  // The person stops the turn before the refusal arrives. In the tests above, a refused delivery
  // after an ordinary end was started at once.
  await send("s1", { type: "status", status: "cancelled" }, { type: "done" });
  stop();
  await sent;
  // The text moves from `delivering` to the follow-ups, and because of the stop it stays there: no
  // second start is made.
  expect([session.delivering.value, session.followUps.value]).toMatchObject([[], [{ text: "Second" }]]);
  expect(requests("agent/start")).toHaveLength(1);
});

test("a text for the running turn that was stopped or may have arrived is the person's again", async () => {
  const { sessions, conversation, send, requests } = openWorkbench(
    {
      "agent/start": { sessionId: "s1" },
      "sessions/timeline": { entries: [] },
      "agent/steer": { accepted: false },
    },
    { followUpBehavior: "interrupt" },
  );
  const session = sessions.open("s1");
  await conversation.sendText(session, "First");
  await conversation.sendText(session, "Second");
  await send("s1", ...done);
  // The host has not confirmed that the agent took the text, so it is shown as no turn and stands
  // in the console.
  expect([shown(session), session.writing.value.text]).toEqual([[["First"]], "Second"]);
  // Sending it again could make the agent do the same thing twice if it had arrived after all. The
  // person decides.
  expect(requests("agent/start")).toHaveLength(1);
});

test("what a request is for goes along, into a running turn and after it", async () => {
  const intent = { kind: "pull-request-review-address", reviewCommentCount: 1 } as const;
  // The same text takes a different way in each setting, and the intent must not get lost on
  // either.
  for (const followUpBehavior of ["queue", "interrupt"] as const) {
    const { sessions, conversation, send, requests } = openWorkbench(
      {
        "agent/start": { sessionId: "s1" },
        "agent/steer": { accepted: true },
        "sessions/timeline": { entries: [] },
      },
      { followUpBehavior },
    );
    const session = sessions.open("s1");
    await conversation.sendText(session, "Begin");
    // With a letter that nobody sees and the agent would read.
    await conversation.sendText(session, "> @test this\u{e0041}", intent);
    await send("s1", ...done);
    // With "queue" the text starts the next turn once `done` has come; with "interrupt" it is
    // steered into the running one.
    const how = followUpBehavior === "queue" ? "agent/start" : "agent/steer";
    await vi.waitFor(() => expect(requests(how).at(-1)).toMatchObject({ prompt: "> @test this", intent }));
  }
});

test("a request stays in sight while the conversation is still being read", async () => {
  // Hides the imported `answer` within this test: here it releases the reading of the timeline and
  // makes no entry.
  let answer = () => {};
  const read = new Promise<void>((resolve) => (answer = resolve));
  const { conversation, requests, sessions } = openWorkbench({
    "sessions/timeline": () => read.then(() => ({ entries: [user(0, "First")] })),
    "agent/start": { sessionId: "s1" },
  });
  const session = sessions.open("s1");
  write(session, "Second");
  const sent = conversation.send(session);
  // The turn's number is unknown until the history has come, so the text is shown among the
  // follow-ups in the meantime.
  await vi.waitFor(() => expect(session.followUps.value).toMatchObject([{ text: "Second" }]));
  answer();
  await sent;
  expect([shown(session), session.followUps.value]).toEqual([[["First"], ["Second"]], []]);
  // Just one earlier request is in the history, so the number is 1. Sent without waiting, it would
  // have gone out as 0.
  expect(requests("agent/start")).toMatchObject([{ turnIndex: 1 }]);
});

test("an edited request takes the place of the old one and of everything after it", async () => {
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": { sessionId: "s2" },
    "agent/rewind": { forked: true, sessionId: "s2", mode: "plan", restoreError: "One file is locked." },
    "sessions/timeline": {
      entries: [user(0, "First"), answer("Yes."), user(1, "Secnd"), answer("What?"), user(2, "Third")],
    },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Turn 1 is in the middle of three. The last argument asks for the files to be taken back too;
  // other tests leave it out.
  await conversation.edit(session, 1, { text: "Second", references: [], attachments: [] }, {});
  expect(requests("agent/rewind")).toEqual([{ sessionId: "s1", turnIndex: 1, restoreFiles: true }]);
  // The replacement goes on in the session that the rewind has made, with the number of the
  // request it replaces and the mode that the rewind has answered.
  expect(requests("agent/start")).toMatchObject([
    { sessionId: "s2", prompt: "Second", turnIndex: 1, mode: "plan" },
  ]);
  expect(shown(session)).toEqual([["First", "answer: Yes."], ["Second"]]);
  // A file that could not be taken back does not stop the new request from being sent, but the
  // person is told.
  expect(session.problem.value).toBe("One file is locked.");
  // The session has changed its id but is the same object, so whatever shows it goes on working.
  expect(sessions.byKey("s2")).toBe(session);
});

test("who edits a request that can't be replaced learns that its files were taken back all the same", async () => {
  // One file has already been taken back when the host finds that it can't make the new session.
  // The two results are independent of each other.
  const restore = { restored: ["a"], deleted: [], failed: [] };
  const { sessions, conversation } = openWorkbench({
    "agent/rewind": { forked: false, forkError: "No such model.", restore },
    "sessions/timeline": { entries: [user(0, "Frst"), answer("What?")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  await conversation.edit(session, 0, { text: "First", references: [], attachments: [] }, {});
  // The first line gives the host's reason and the second speaks of the files, because the
  // person's folder has changed although the conversation has not.
  expect(session.problem.value).toMatch(/No such model\.\n.*arquivos/);
});

test("an edited request removes nothing that was asked in another window meanwhile", async () => {
  const entries = [user(0, "Frst"), answer("What?")];
  let updatedAt = 1;
  const { sessions, conversation, layout, requests } = openWorkbench({
    "sessions/list": () => ({ sessions: [{ ...META, updatedAt }] }),
    "sessions/timeline": () => ({ entries }),
  });
  // The page first learns the state with `updatedAt` 1. Without that there would be nothing to
  // compare the later value with.
  await sessions.refresh(false);
  layout.panes.value = ["s1"];
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // The other window's work exists only at the host: the list of entries and the time change, but
  // no event tells this page.
  entries.push(user(1, "Second"), answer("Yes."));
  updatedAt = 2;
  await conversation.edit(session, 0, { text: "First", references: [], attachments: [] });
  // The edit has to look at the host's state before it rewinds. Otherwise "Second" and its answer,
  // which the person here has never seen, would be removed.
  expect(requests("agent/rewind")).toEqual([]);
  // Afterwards both turns are in sight, and the edited text waits in the console so that the
  // person can decide again.
  expect([shown(session).length, session.writing.value.text]).toEqual([2, "First"]);
  expect(session.problem.value).toContain("outra janela");
});

test("an earlier request can be edited while a session beside it can't be read, since its host is out of reach", async () => {
  const { sessions, conversation, layout, requests } = openWorkbench({
    "sessions/list": { sessions: [META, { ...META, id: "far" }] },
    "sessions/timeline": ({ sessionId }) =>
      sessionId === "far" ? new Promise(() => {}) : { entries: [user(0, "Frst"), answer("What?")] },
    "agent/rewind": { forked: true, sessionId: "s2" },
  });
  // Both sessions are in panes, so a general refresh would include the one whose reading stays
  // open forever.
  layout.panes.value = ["s1", "far"];
  sessions.open("far");
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Not awaited, as the check is just whether the rewind is asked for at all. An edit that waited
  // for every open session would hang here.
  void conversation.edit(session, 0, { text: "First", references: [], attachments: [] });
  await expect.poll(() => requests("agent/rewind")).toHaveLength(1);
});

test.each([
  ["since the last request", "build"],
  ["before the last request", "plan"],
] as const)("an edited request changes no files when planning was chosen %s", async (_, mode) => {
  // The first row gives the last request the mode "build", the second "plan". In both, the
  // person's choice has to reach the edited request, whatever mode the old one had.
  const entries = [user(0, "First"), answer("Done."), { ...user(1, "Second"), mode }, answer("Done.")];
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": { sessionId: "s2" },
    "agent/rewind": { forked: true, sessionId: "s2", mode: "build" },
    "sessions/timeline": { entries, mode },
  });
  await sessions.readList();
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  await conversation.setModes(session, { mode: "plan" });
  // Held, so that the mode can be changed while the edit is under way. The edited request takes
  // the mode that applied when it was sent off.
  const edited = conversation.edit(session, 0, { text: "First", references: [], attachments: [] });
  // Chosen for what the person writes next.
  await conversation.setModes(session, { mode: "build" });
  await edited;
  // Neither the "build" in the rewind's answer nor the one chosen in between may replace "plan",
  // since the agent would then change files.
  expect(requests("agent/start")).toMatchObject([{ prompt: "First", mode: "plan" }]);
});

test("what the person chooses while the answer with a conversation is on its way holds for the next request", async () => {
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": async (_, play) => {
      await play.wait(5);
      return { entries: [user(0, "First")], mode: "build", permissionMode: "bypass" };
    },
  });
  const session = sessions.open("s1");
  const chosen = { mode: "plan", permissionMode: "always-ask" } as const;
  // Comes before the timeline has answered. The answer holds "build" and "bypass", and must not
  // overwrite either choice when it arrives.
  await conversation.setModes(session, chosen);
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Second");
  await conversation.send(session);
  expect(requests("agent/start")).toMatchObject([chosen]);
});

test("who chooses the permissions before the history has come leaves the session's mode as it is", async () => {
  const { sessions, conversation, requests } = openWorkbench({
    "sessions/timeline": async (_, play) => {
      await play.wait(5);
      return { entries: [], mode: "plan", permissionMode: "bypass" };
    },
  });
  const session = sessions.open("s1");
  // Names the permissions only, at a time when the session's mode isn't known here.
  await conversation.setModes(session, { permissionMode: "always-ask" });
  const modes = { mode: "plan", permissionMode: "always-ask" };
  // Both modes go to the host together, so the request has to wait for the history. Sent at once,
  // it would carry a mere starting value and turn the stored "plan" off.
  expect(requests("sessions/setModes")).toMatchObject([modes]);
  // `Object.values` gives the mode first and then the permissions, in the order in which `modes`
  // lists them.
  expect([session.mode.value, session.permissionMode.value]).toEqual(Object.values(modes));
});

test("who chooses the mode while the host is out of reach leaves the session's permissions as they are", async () => {
  let isOut = true;
  // Throws while the host is out of reach and otherwise hands its argument through, so one flag
  // governs both of the host's methods.
  const inReach = <Answer>(answer: Answer) => {
    if (isOut) throw new Error("Out of reach.");
    return answer;
  };
  const { sessions, conversation } = openWorkbench({
    "sessions/timeline": () => inReach({ entries: [], mode: "build", permissionMode: "always-ask" }),
    "sessions/setModes": () => inReach({}),
  });
  const session = sessions.open("s1");
  // Neither the reading nor the storing works now. The permissions are still unknown, so they must
  // not be taken for something the person has chosen.
  await conversation.setModes(session, { mode: "plan" });
  isOut = false;
  await sessions.readHistory(session);
  // Each value comes from where it is really known: the mode from the person, the permissions from
  // the host's answer.
  expect([session.mode.value, session.permissionMode.value]).toEqual(["plan", "always-ask"]);
});

test("what is sent while an earlier request is being replaced follows the new one", async () => {
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": { sessionId: "s2" },
    "agent/rewind": async (_, play) => {
      await play.wait(5);
      return { forked: true, sessionId: "s2" };
    },
    "sessions/timeline": { entries: [user(0, "Frst"), answer("What?")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const edited = conversation.edit(session, 0, { text: "First", references: [], attachments: [] });
  // Sent during the 5 ms of the rewind, when the old conversation is about to be cut off. It has
  // to wait for the new request instead of starting a turn in the old session.
  await conversation.sendText(session, "Second");
  await edited;
  expect([shown(session), session.followUps.value]).toMatchObject([[["First"]], [{ text: "Second" }]]);
  // The turn now runs under the id that the rewind has made, so its end is told under "s2".
  await send("s2", ...done);
  await vi.waitFor(() =>
    expect(requests("agent/start")).toMatchObject([{ prompt: "First" }, { prompt: "Second" }]),
  );
});

test("a session opened from the list while an earlier request is being replaced is the same one", async () => {
  const { sessions, conversation } = openWorkbench({
    "sessions/list": { sessions: [{ ...META, id: "s2", formerIds: ["s1"] }] },
    "agent/start": { sessionId: "s2" },
    "agent/rewind": async () => {
      // Reads the list while the rewind is unanswered. The page then meets "s2" from the list
      // before the edit itself has told it that "s1" has become "s2".
      await sessions.readList();
      // Recognised by its former id. A second object for the same conversation would get the
      // events that belong to the first.
      expect(sessions.open("s2")).toBe(session);
      return { forked: true, sessionId: "s2" };
    },
    "sessions/timeline": { entries: [user(0, "Frst"), answer("What?")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  await conversation.edit(session, 0, { text: "First", references: [], attachments: [] });
  // An expectation that fails inside the host's answer would reach the page as a failed rewind, so
  // the absence of a problem also confirms the check made in there.
  expect([session.problem.value, shown(session)]).toEqual([null, [["First"]]]);
});

test("a message that waits for the history goes out once that has come, before later ones", async () => {
  const timeline = { entries: [user(0, "First")] };
  // Keeps a resolver for each reading, so the history comes exactly when the test lets it.
  const readings: ((read: typeof timeline) => void)[] = [];
  const { sessions, conversation, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": () => new Promise((read) => readings.push(read)),
  });
  const session = sessions.open("s1");
  const sent = conversation.sendText(session, "Second");
  readings[0]?.(timeline);
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Sent at the first moment at which the history is known. "Second" has waited longer and must
  // have taken the turn by then, so this one finds it running.
  await conversation.sendText(session, "Third");
  await sent;
  expect(requests("agent/start")).toMatchObject([{ prompt: "Second" }]);
  expect(session.followUps.value).toMatchObject([{ text: "Third" }]);
});

test("an edited request that would take new work of the person along waits for them", async () => {
  // Says that file "a" was changed after the state the person had been shown, with a newer `asOf`
  // to confirm against.
  const changed = { available: true, restored: ["a"], deleted: [], changedSince: ["a"], asOf: "2" };
  const { sessions, conversation, requests } = openWorkbench({
    "agent/rewind": { forked: false, restore: { restored: [], deleted: [], failed: [], changed } },
    "sessions/timeline": { entries: [user(0, "Frst"), answer("What?")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const writing = { text: "First", references: [], attachments: [] };
  // The edit passed on the state "1" that the person had agreed to. It answers with what has
  // changed since, so that they can be asked again.
  expect(await conversation.edit(session, 0, writing, { asOf: "1" })).toEqual(changed);
  expect(requests("agent/rewind")).toMatchObject([{ restoreFiles: true, asOf: "1" }]);
  // Although `forked` is false here as well, this is a question and no failure: the conversation
  // stays as it was and no problem is shown.
  expect([shown(session), session.problem.value]).toEqual([[["Frst", "answer: What?"]], null]);
  expect(requests("agent/start")).toEqual([]);
});

test("what was sent outlives a window that ends before the host has it", async () => {
  // Reads what is stored for both ids. `layout` is declared further down, which works because this
  // runs for the first time during the edit.
  const kept = () => ["s1", "s2"].map((id) => layout.draftOf(id).text);
  const seen: string[][] = [];
  const { sessions, conversation, layout } = openWorkbench({
    "agent/rewind": () => {
      seen.push(kept());
      return { restored: [], deleted: [], failed: [], forked: true, sessionId: "s2" };
    },
    "agent/start": () => {
      seen.push(kept());
      return { sessionId: "s2" };
    },
    "sessions/timeline": { entries: [user(0, "Frst"), answer("What?")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "And then?");
  await conversation.edit(session, 0, { text: "First", references: [], attachments: [] });
  const both = "First\n\nAnd then?";
  // The three moments are the rewind, the start and the end. At first both texts are stored under
  // "s1", then both under "s2", and once the host has the request just the unsent one is left. A
  // window that closed at any of them would lose nothing.
  expect([...seen, kept()]).toEqual([
    [both, ""],
    ["", both],
    ["", "And then?"],
  ]);
});

test("what is written while the conversation is summarised is sent after that", async () => {
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "agent/compact": () => new Promise(() => {}),
    "sessions/timeline": { entries: [user(0, "First"), answer("Done.")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // The host leaves this request open for good, so awaiting it would block the test. The end of
  // the summary is told by an event instead.
  void conversation.compact(session);
  // The agent for it may still have to start.
  void conversation.sendText(session, "Second");
  // "Second" was sent before this event and "Third" comes after it. Both have to wait, so the
  // summary counts from the moment it was asked for.
  await send("s1", { type: "compaction", phase: "started", trigger: "manual" });
  void conversation.sendText(session, "Third");
  expect([requests("agent/start"), session.followUps.value]).toMatchObject([[], [{}, {}]]);
  // Lets out the first text only; "Third" now waits for the turn that "Second" has started.
  await send("s1", { type: "compaction", phase: "completed", trigger: "manual" });
  await vi.waitFor(() => expect(requests("agent/start")).toMatchObject([{ prompt: "Second" }]));
  expect(session.followUps.value).toMatchObject([{ text: "Third" }]);
});

test("what waits for a summary whose end the page has missed is sent once the conversation can be read", async () => {
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": { entries: [user(0, "First"), answer("Done.")] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // No event tells the end of this summary. Relying on one alone would keep the text waiting
  // forever.
  await send("s1", { type: "compaction", phase: "started", trigger: "manual" });
  void conversation.sendText(session, "Second");
  expect(requests("agent/start")).toEqual([]);
  // The line to the session's host was broken meanwhile.
  await send("s1", { type: "timeline-invalidated" });
  // The invalidation has the conversation read again, and a conversation that can be read and is
  // at rest no longer holds the text back.
  await vi.waitFor(() => expect(requests("agent/start")).toMatchObject([{ prompt: "Second" }]));
});

test("what waits for the end of a run is sent when that came while the page was loaded anew, unless the person has to decide", async () => {
  // Each row holds the extra entries, the text in the console and the starts expected. The waiting
  // text goes out in the first case. It stays when the last turn was stopped, or when another text
  // stands in the console, as that may be a request that came back.
  for (const [note, text, expected] of [
    [[], "", [{ prompt: "Second" }]],
    [[{ kind: "note", partId: "n", note: { type: "cancelled" } }], "", []],
    [[], "A request that came back", []],
  ] as const) {
    const { layout, sessions, requests } = openWorkbench({
      "agent/start": { sessionId: "s1" },
      "sessions/timeline": { entries: [user(0, "First"), answer("Done."), ...note] },
    });
    // The page before has left it.
    layout.keepFollowUps("s1", [{ text: "Second", references: [], attachments: [] }]);
    layout.keepDraft("s1", { text, references: [], attachments: [] });
    const session = sessions.open("s1");
    await sessions.refresh(true);
    await vi.waitFor(() => expect(session.history.value).toBe("read"));
    // Two of the cases expect that nothing is sent, which can't be waited for. The pause gives a
    // wrong start the time to show itself.
    await new Promise((passed) => setTimeout(passed, 20));
    expect(requests("agent/start")).toMatchObject(expected);
    // There is one waiting text, so it is either sent, leaving 0, or still waiting, leaving 1. It
    // must not be both or neither.
    expect(session.followUps.value).toHaveLength(1 - expected.length);
  }
});

test("a first request that the agent has got is not sent again by a page that was loaded anew meanwhile", async () => {
  // The start stays unanswered, so this page ends without learning that the agent has its request.
  const before = openWorkbench({ "agent/start": () => new Promise(() => {}) });
  const begun = before.sessions.draft();
  write(begun, "Begin");
  void before.conversation.send(begun);
  // In the cloud the computer comes first, so the session has its id while it still starts.
  before.sessions.name(begun, "s1");
  before.sessions.starting.value = [begun];

  const { layout, requests, sessions } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": { entries: [{ ...user(0, "Begin"), at: Date.now() } as TimelineItem] },
  });
  // Stands for the loading of a new page: what the first one had stored for "s1" is all that is
  // carried over.
  layout.keepFollowUps("s1", before.layout.followUps().get("s1") ?? []);
  const session = sessions.open("s1");
  // Confirms that the first page did keep its unanswered request, so that its later absence means
  // something.
  expect(session.followUps.value).toHaveLength(1);
  await sessions.refresh(true);
  // The timeline already holds "Begin" as a request of this moment, so the kept copy is recognised
  // as delivered and dropped.
  await vi.waitFor(() => expect(session.followUps.value).toEqual([]));
  await new Promise((passed) => setTimeout(passed, 20));
  // Checked after a pause, since the copy could have left the queue by being sent, which would
  // give the agent the same request twice.
  expect(requests("agent/start")).toEqual([]);
});
