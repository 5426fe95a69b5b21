/*
 * Checks that an open session stays in step with the host when history readings, live events and
 * the person's own writing overlap. Many tests open a workbench with canned host answers, wait
 * until `history` is "read", then play events or read again and compare `shown`, where a turn is a
 * list that begins with its request. That wait matters, because opening a session starts a reading
 * of its own, which would otherwise mix with the steps under test. Others feed events straight
 * into a session through `applyAgentEvent` and pass the time themselves.
 */
import { expect, test, vi } from "vitest";
import type { AgentEvent, UnsentRequest } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { asRecord } from "../../../shared/text/json-values.ts";
import type { TimelineItem, TimelineNote } from "../../../shared/timeline/timeline-item.ts";
import { agentEvent } from "../../host/recording.ts";
import { answer, done, META, openWorkbench, running, shown, user, write } from "../workbench.fixture.ts";
import { applyAgentEvent } from "./agent-events.ts";
import { answerPlace } from "./cards.ts";
import { joinHistory } from "./join-history.ts";
import { newSession } from "./session.ts";
import { hasPlan, turnsOf } from "./turn.ts";

test("a request counts as undone when the host says so, now and after a restart", async () => {
  let undone: number[] = [];
  const { conversation, sessions } = openWorkbench({
    "sessions/timeline": () => ({ entries: [user(0, "First"), user(1, "Second")], undone }),
    "checkpoint/restore": ({ turnIndex }) => {
      // The first attempt finds the file locked.
      const failed = undone.length === 0 && turnIndex === 0 ? ["a.txt"] : [];
      // What the host reports changes only when no file failed: restoring turn 0 fails and leaves
      // `undone` empty, restoring turn 1 succeeds and makes it [1].
      if (failed.length === 0) undone = [1];
      return { restored: ["a.txt"], deleted: [], failed };
    },
  });
  const session = sessions.open("s1");
  const shownUndone = () => session.turns.value.map((turn) => turn.isUndone.value);
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  await conversation.restore(session, 0);
  // Reading again here makes the two false values the host's word after the failed attempt, not a
  // leftover from the opening.
  await sessions.readHistory(session);
  expect(shownUndone()).toEqual([false, false]);
  await conversation.restore(session, 1);
  // No reading is asked for this time, so the restore itself has to lead to the new state.
  await vi.waitFor(() => expect(shownUndone()).toEqual([false, true]));
});

test("a request that is lost on its way comes back each time", async () => {
  let unsent: UnsentRequest[] = [];
  const { conversation, sessions } = openWorkbench({
    "sessions/timeline": () => ({ entries: [user(0, "First")], unsent }),
    "agent/start": { sessionId: "s1" },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "an hour's work");
  // Both rounds lose the same text for the same turn index 1, so a record of the first return must
  // not swallow the second.
  for (let loss = 0; loss < 2; loss++) {
    await conversation.send(session);
    expect(session.writing.value.text).toBe("");
    unsent = [{ text: "an hour's work", turnIndex: 1 }];
    // No event ends the run in this test, so the status is set by hand before the text can come
    // back.
    session.status.value = "idle";
    // The host answers it until it has surely been stored.
    for (let reading = 0; reading < 2; reading++) await sessions.readHistory(session);
    // The exact match also shows that the second of the two readings added no further copy,
    // although the host still listed the request.
    expect(session.writing.value.text).toBe("an hour's work");
    unsent = [];
  }
});

test("a request that came back before the page was loaded again stands there once, also when it was added to", async () => {
  const unsent = [{ text: "an hour's work", turnIndex: 1 }];
  const timeline = { entries: [user(0, "First")], unsent };
  const { conversation, sessions } = openWorkbench({
    "sessions/timeline": timeline,
    "agent/start": () => new Promise(() => {}),
  });
  const session = sessions.open("s1");
  // Written before the opening reading has ended. The text already begins with the lost request,
  // so the reading must leave it as it is.
  write(session, "an hour's work and more");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  expect(session.writing.value.text).toBe("an hour's work and more");
  // Emptying `returned` takes away the session's record that this request came back, as a fresh
  // page would have none. The next reading can't lean on it.
  session.returned.clear();
  // The send is not awaited, since its start request never settles. The message is thus still on
  // its way while the history lists its first half as unsent.
  void conversation.send(session);
  await sessions.readHistory(session);
  expect(session.writing.value.text).toBe("");
});

test("a lost request that the person sends at once does not come back as well", async () => {
  const unsent = [{ text: "an hour's work", turnIndex: 1 }];
  const { conversation, sessions, requests } = openWorkbench({
    "sessions/timeline": { entries: [user(0, "First")], unsent },
    "agent/start": () => new Promise(() => {}),
  });
  const session = sessions.open("s1");
  // The text is written and sent without waiting for the opening reading, so that the lost request
  // and its identical new copy meet.
  write(session, "an hour's work");
  void conversation.send(session);
  // One start request proves that the text really went out. An empty console alone could also mean
  // that it was dropped.
  await vi.waitFor(() => expect(requests("agent/start")).toHaveLength(1));
  expect(session.writing.value.text).toBe("");
});

test("of several lost requests each comes back once, and leaves the files in the console", async () => {
  // The indexes are 1 and 2, the turns that would have followed the stored turn 0.
  const unsent = ["First", "Second"].map((text, index) => ({ text, turnIndex: index + 1 }));
  const { sessions } = openWorkbench({ "sessions/timeline": { entries: [user(0, "Begin")], unsent } });
  const session = sessions.open("s1");
  const attachments = [{ path: "/a.txt", name: "a.txt" }] as never;
  // "Seco" is the beginning of the second lost request. It has to merge into "Second", so the
  // expected text holds no "Seco" of its own.
  session.writing.value = { text: "Seco", references: [], attachments };
  session.writtenAt = 1;
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // With the record gone, the second reading must recognise both requests by the text that stands
  // in the console, or they would be there twice.
  session.returned.clear();
  await sessions.readHistory(session);
  expect(session.writing.value).toMatchObject({ text: "First\n\nSecond", attachments });
  // Words added at the end must not hide the two requests before them: a further reading leaves
  // the text exactly as it was.
  session.writing.value = { ...session.writing.value, text: "First\n\nSecond, and more" };
  session.returned.clear();
  await sessions.readHistory(session);
  expect(session.writing.value.text).toBe("First\n\nSecond, and more");
});

test("what the person types while a stopped request comes back stays, whatever it begins with", async () => {
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [user(0, "First")] } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // "M" is also the first letter of the request that comes back. Here it was typed while the
  // request was returning, so it stays below it as a text of its own, unlike "Seco" in the test
  // before.
  write(session, "M");
  const request = { text: "Make it blue", turnIndex: 1 };
  await send("s1", { type: "request-returned", request });
  expect(session.writing.value.text).toBe("Make it blue\n\nM");
});

test("a host that gives back requests without end can't fill the console", async () => {
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [user(0, "First")] } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Mine");
  for (let turnIndex = 1; turnIndex < 10; turnIndex++) {
    // Each text consists of its own digit, which shows which ones were taken. After two, the
    // console holds 400,008 characters with the blank lines and "Mine"; a third would make it
    // 600,010.
    const text = `${turnIndex}`.repeat(200_000);
    await send("s1", { type: "request-returned", request: { text, turnIndex } });
  }
  // The later return stands on top, the person's own text stays last, and the requests from 3 to 9
  // are turned away whole instead of being cut.
  expect(session.writing.value.text).toMatch(/^2+\n\n1+\n\nMine$/);
});

test("a short request that was lost comes back also when another text begins with the same letters", async () => {
  const unsent = [{ text: "Sim", turnIndex: 1 }];
  const { sessions } = openWorkbench({ "sessions/timeline": { entries: [user(0, "First")], unsent } });
  const session = sessions.open("s1");
  // A matching beginning alone is not enough to count a request as present. "Sim" opens this text
  // but comes back, while "an hour's work and more" did count as holding "an hour's work".
  write(session, "Simplifique o resto");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  expect(session.writing.value.text).toBe("Sim\n\nSimplifique o resto");
});

test("who was named in a request stands in its turn, though the agent got the request after that", async () => {
  // The requests get the times 100 and 200, so that the runs below can be placed between and after
  // them.
  const requests = [user(0, "Hello"), user(1, "@reader look")].map((item, index) => {
    return { ...item, at: 100 * (index + 1) };
  });
  // Created at 150, this run falls between the two requests. By time alone it would belong to
  // "Hello", but its agent is named in the second request.
  const run = { id: "r", createdAt: 150, definition: { name: "reader" }, assignment: "look" } as SubagentRun;
  // A crash came before the agent got the request for this one.
  const lost = { ...run, id: "lost", createdAt: 250 };
  const entries = [...requests, answer("Done.")];
  const { sessions } = openWorkbench({ "sessions/timeline": { entries, runs: [run, lost] } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Runs are listed by their id and other items by their kind, which tells the two runs apart.
  const kinds = session.turns.value.map(({ items }) =>
    items.value.map((item) => (item.kind === "run" ? item.runId : item.kind)),
  );
  // The named run comes before the answer, as its turn began with it. The one from 250 follows at
  // the end of the same turn.
  expect(kinds).toEqual([[], ["r", "answer", "lost"]]);
});

test("reading the history in the middle of a turn loses nothing and doubles nothing", async () => {
  const entries: TimelineItem[] = [user(0, "First"), answer("Done.")];
  const { sessions, conversation, send } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": () => ({ entries: [...entries] }),
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Kept to compare by identity at the end: joining a history must reuse the object of a finished
  // turn, not put an equal one in its place.
  const first = session.turns.value[0];
  write(session, "Second");
  await conversation.send(session);
  // The turn is left open on purpose. Neither tool has ended and part "b" is half written, so
  // there is plenty that a reading could lose or double.
  await send(
    "s1",
    { type: "assistant-message", partId: "a", text: "I look." },
    { type: "tool-start", callId: "c1", name: "read", args: {} },
    { type: "error", message: "A connector is missing." },
    { type: "tool-start", callId: "c2", name: "bash", args: {} },
    { type: "assistant-delta", partId: "b", text: "Half of " },
  );
  // The first element of each list is the request. "…" stands for a tool whose output has not
  // come.
  const whole = [
    ["First", "answer: Done."],
    ["Second", "answer: I look.", "read: …", "error", "bash: …", "answer: Half of "],
  ];

  // What the host has of the turn at first: nothing, then the request, then some of the work.
  const stages: TimelineItem[][] = [
    [],
    [user(1, "Second")],
    [
      answer("I look."),
      { kind: "tool", partId: "t", tool: { callId: "c1", name: "read", args: {}, output: "text" } },
    ],
  ];
  for (const stage of stages) {
    // The stages add up: the host knows nothing of the turn, then its request, then also the first
    // answer and the finished "read" step.
    entries.push(...stage);
    await sessions.readHistory(session);
    // Index 2 of the second turn is the "read" step. No tool-end event came for it, so its output
    // can only be from the history of the third stage; the error, "bash" and the half answer,
    // which that history lacks, must survive.
    expect(shown(session)).toEqual(stage.length > 1 ? [whole[0], whole[1]?.with(2, "read: text")] : whole);
  }
  // The words go on under part "b" after three readings. They must join the half sentence, which
  // shows that the joined turn still knows its open part.
  await send("s1", { type: "assistant-delta", partId: "b", text: "it." }, ...done);
  expect(shown(session)[1]?.at(-1)).toBe("answer: Half of it.");
  expect(session.turns.value[0]).toBe(first);
});

test("words that turn out to be the model's thoughts are shown as such", async () => {
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [user(0, "First")] } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // The thought carries the same part id "a" as the words before it, so that item changes its kind
  // instead of a second one being added. Part "b" is new and stays an answer.
  await send(
    "s1",
    { type: "assistant-delta", partId: "a", text: "Hm." },
    { type: "reasoning-message", partId: "a", text: "Hm." },
    { type: "assistant-delta", partId: "b", text: "Yes" },
  );
  expect(shown(session)).toEqual([["First", "thought: Hm.", "answer: Yes"]]);
});

test("the agent may say the same about each subagent's result", async () => {
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [user(0, "First")] } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  for (const run of [1, 2]) {
    // The run's number is part of the id, so equal words in the second round are a new part and
    // not a repetition of the first.
    const say = (text: string) => ({ type: "assistant-message", partId: `${run} ${text}`, text }) as const;
    // No request lies between the rounds, so both runs write into the same turn, which is where
    // equal texts could be taken for one.
    await send("s1", running, say("Let me see."), say("Nothing found."), ...done);
  }
  const said = ["answer: Let me see.", "answer: Nothing found."];
  expect(shown(session)).toEqual([["First", ...said, ...said]]);
});

test("the agent may answer the next request in the same words", async () => {
  const { conversation, sessions, send } = openWorkbench({
    "sessions/timeline": { entries: [user(0, "First"), answer("Done.")] },
    "agent/start": { sessionId: "s1" },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Second");
  await conversation.send(session);
  // The first turn already ends in "Done." from the history. Comparing the text across turns would
  // drop this message and leave the second turn empty.
  await send("s1", running, { type: "assistant-message", partId: "p", text: "Done." });
  expect(shown(session)).toEqual([
    ["First", "answer: Done."],
    ["Second", "answer: Done."],
  ]);
});

test("a step is shown though its id was used after an earlier request that the person has edited", async () => {
  // The id "0" serves twice: for the step in the stored history and for the new step after the
  // edit.
  const call = { callId: "0", name: "read", args: {} };
  const entries: TimelineItem[] = [user(0, "First"), { kind: "tool", partId: "t", tool: call }];
  const { conversation, sessions, send } = openWorkbench({
    "sessions/timeline": { entries },
    "agent/rewind": { forked: true, sessionId: "s2" },
    "agent/start": { sessionId: "s2" },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // The host answers the edit with a session of another id, so the following events arrive under
  // "s2" and must still reach this session object.
  await conversation.edit(session, 0, { text: "Better", references: [], attachments: [] });
  await send("s2", running, { type: "tool-start", ...call });
  // The old step went away with the turn that was edited. Were its id still remembered, the new
  // step would be taken for it and not be shown.
  expect(shown(session)).toEqual([["Better", "read: …"]]);
});

test("each subagent's run is shown once, by its call or by itself", () => {
  // No host is needed here: the events are applied directly, all at time 0, which leaves their
  // order as the only thing that counts.
  const session = newSession("draft", null, "");
  const tell = (...events: AgentEvent[]) => {
    for (const event of events) applyAgentEvent(session, event, 0);
  };
  const [name, args] = ["subagent_run", { agent: "reader", assignment: "Look" }];
  const begin = (callId: string) => tell({ type: "tool-start", callId, name, args });
  const end = (callId: string, output: string) =>
    tell({ type: "tool-end", callId, name, output, isError: false });
  const run = (id: string) =>
    tell({
      type: "subagent-run",
      run: { id, assignment: "Look", definition: { name: "reader" } } as SubagentRun,
    });
  // Both calls have the same name and arguments, so nothing in them tells which run belongs to
  // which call.
  begin("a");
  begin("b");
  run("1");
  // The run id in the output settles that call "a" is run 1. Call "b" is then the only one still
  // open, and run 2 can be put down to it.
  end("a", '{"runId":"1"}');
  run("2");
  // The request at the front is cut off, and of each step only the part before the colon is kept,
  // since the outputs differ.
  const calls = () =>
    shown(session)[0]
      ?.slice(1)
      .map((item) => item.split(":")[0]);
  expect(calls()).toEqual([name, name]);
  // An answer that names no run leaves that without a step.
  end("b", "Stopped.");
  // Told twice: the first event gives run 2 the step that it lacks by now, and the second must
  // find that step instead of adding another.
  run("2");
  run("2");
  expect(calls()).toEqual([name, name, "run"]);
});

test("a text whose beginning came after the end of a run does not seem to be written for ever", () => {
  const session = newSession("draft", null, "");
  const late: AgentEvent = { type: "assistant-delta", partId: "a", text: "Late" };
  // The late words fall between two runs, and no full message follows that would close part "a".
  // Its `growing` has to be false all the same once the second run is over.
  for (const event of [running, ...done, late, running, ...done]) applyAgentEvent(session, event, 0);
  const items = session.turns.value[0]?.items.value;
  expect(items).toMatchObject([{ growing: { value: false } }]);
});

test("a thought that the history told before its event is shown once, though the answer above it ends meanwhile", async () => {
  const thought: TimelineItem = { kind: "reasoning", text: "And the tests?", partId: "t" };
  const entries = [user(0, "First"), answer("All is well."), thought];
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // The history knows the thought as "t" and the event calls it "p", so only the text can show
  // that they are one. "answered" comes first because it changes the answer above, which must not
  // disturb that comparison.
  await send("s1", { type: "answered" }, { type: "reasoning-message", partId: "p", text: thought.text });
  expect(shown(session)).toEqual([["First", "answer: All is well.", "thought: And the tests?"]]);
});

test("an answer stays one when the result of a subagent reaches the running agent", async () => {
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [user(0, "First")] } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const say = (text: string) => ({ type: "assistant-message", partId: text, text }) as const;
  const look = { type: "tool-start", callId: "c", name: "read", args: {} } as const;
  await send("s1", running, say("I look."), look, say("All is well."), { type: "answered" });
  // The agent goes on in the same turn with another step. That must not take the earlier answer's
  // rank away, as it did not merely lead up to this step.
  await send("s1", { ...look, callId: "d" }, say("The review agrees."), ...done);
  const items = session.turns.value[0]?.items.value ?? [];
  const answers = items.flatMap((item) => (item.kind === "answer" && item.isFinal ? item.text.value : []));
  expect(answers).toEqual(["All is well.", "The review agrees."]);
});

test("a message that waits for the running agent is shown by a window that has not sent it, in its place", async () => {
  const look: TimelineItem = { kind: "tool", partId: "t", tool: { callId: "c", name: "read", args: {} } };
  const waiting = [{ text: "Second", turnIndex: 1 }];
  // The timeline is replaced further down, when the waiting message has become a stored request.
  let timeline: object = { entries: [user(0, "First"), look], waiting };
  const { sessions, send } = openWorkbench({
    "sessions/list": { sessions: [{ ...META, status: "running" }] },
    "sessions/timeline": () => timeline as never,
  });
  // The list tells that the session is running; it is loaded before the session is opened.
  await sessions.refresh(true);
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // This window never sent "Second", yet the message gets a turn of its own behind the step that
  // is still going on.
  expect(shown(session)).toEqual([["First", "read: …"], ["Second"]]);
  // Both turns count as running: the first has an open step, and the second waits for the same
  // agent.
  expect(session.turns.value.map(({ running }) => running.value)).toEqual([true, true]);

  await send("s1", { type: "tool-end", callId: "c", name: "read", output: "text", isError: false });
  // The history still has no output for the step and still lists the message as waiting. Neither
  // may undo what the event just told.
  await sessions.readHistory(session);
  await send("s1", { type: "assistant-message", partId: "a", text: "Both done." });
  const whole = [
    ["First", "read: text"],
    ["Second", "answer: Both done."],
  ];
  expect(shown(session)).toEqual(whole);
  // The message has moved from `waiting` to the entries. It must be matched with the turn that is
  // shown already, and the step keeps the output that this history lacks.
  timeline = { entries: [user(0, "First"), look, user(1, "Second"), answer("Both done.")] };
  await sessions.readHistory(session);
  expect(shown(session)).toEqual(whole);
});

test("a message that reached the running agent as the page was loaded anew is not sent again after the turn", async () => {
  const waiting = [{ text: "Second", turnIndex: 1, at: 6 }];
  const { sessions, layout } = openWorkbench({
    "sessions/list": { sessions: [{ ...META, status: "running" }] },
    "sessions/timeline": { entries: [user(0, "First")], waiting },
  });
  const later = { text: "Second", references: [], attachments: [] };
  // Two follow-ups with the same text, of which only the first was sent, at 5. The host's waiting
  // message from 6 accounts for that one.
  layout.keepFollowUps("s1", [{ ...later, sentAt: 5 }, later]);
  await sessions.refresh(true);
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // The sent one has become a turn, and its unsent twin is still to go out. Matching by text alone
  // would have removed both.
  expect([shown(session), session.followUps.value]).toEqual([[["First"], ["Second"]], [later]]);
});

test("a message that the host was still passing on as the page was loaded anew goes out once, and the next one follows", async () => {
  const entries = [user(0, "First")];
  const { sessions, layout, send, requests } = openWorkbench({
    "sessions/list": { sessions: [{ ...META, status: "running" }] },
    "sessions/timeline": () => ({ entries }),
    "agent/start": { sessionId: "s1" },
  });
  const [sent, next] = ["Second", "Third"].map((text) => ({ text, references: [], attachments: [] }));
  // The condition is there for the type checker, which can't know that the mapped array has two
  // elements.
  if (sent && next) layout.keepFollowUps("s1", [{ ...sent, sentAt: 5 }, next]);
  await sessions.refresh(true);
  await vi.waitFor(() => expect(sessions.open("s1").history.value).toBe("read"));
  // The host hands out this same array, so its next answer includes the message. Its time 6 lies
  // after the 5 of the sending, which marks it as the one that was passed on.
  entries.push({ kind: "user", text: "Second", partId: "u1", turnIndex: 1, at: 6 });
  await send("s1", ...done);
  // Matching an array compares its length as well, so a start request for "Second" would make this
  // fail.
  await vi.waitFor(() => expect(requests("agent/start")).toMatchObject([{ prompt: "Third" }]));
});

test("a turn that ends while its history is read is read once more", async () => {
  const entries: TimelineItem[] = [user(0, "First")];
  const { sessions, send, requests } = openWorkbench({
    "sessions/list": { sessions: [{ ...META, status: "running" }] },
    "sessions/timeline": async (_, play) => {
      // Copied before the turn ends below, so the answer to this reading is already out of date
      // when it arrives.
      const early = [...entries];
      // Only the second reading has the end of the turn fall into it. Later ones find the full
      // entries, which is how the final words can be read after all.
      if (requests("sessions/timeline").length === 2) {
        entries.push(answer("The end."));
        play.push(agentEvent("s1", { type: "assistant-message", partId: "x", text: "The end." }));
        for (const event of done) play.push(agentEvent("s1", event));
      }
      return { entries: early };
    },
  });
  await sessions.refresh(true);
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  await send("s1", running);
  await sessions.readHistory(session);
  // The final words come both as an event and in the newer history, and must still be shown once.
  expect(shown(session)).toEqual([["First", "answer: The end."]]);
});

test("a request whose run begins and ends while the history is read stays in sight", async () => {
  const entries: TimelineItem[] = [user(0, "First")];
  const { sessions, conversation, send, requests } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": async (_, play) => {
      const early = [...entries];
      // The second reading holds back its answer, a copy taken before "Second" was stored, until
      // the whole run has had time to pass.
      if (requests("sessions/timeline").length === 2) await play.wait(20);
      return { entries: early };
    },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Started without waiting, so that the sending and the run's beginning and end all happen before
  // the reading returns.
  const read = sessions.readHistory(session);
  await conversation.sendText(session, "Second");
  entries.push(user(1, "Second"));
  await send("s1", running, ...done);
  await read;
  // The outdated answer doesn't know "Second" and no run is active any more, yet the turn must not
  // be taken for one that the host has dropped.
  expect(shown(session)).toEqual([["First"], ["Second"]]);
});

test("a request that begins by itself leaves the one before as it ended", async () => {
  // The times mark the turn as finished, and its end is checked again below.
  const entries = [Object.assign(user(0, "First"), { startedAt: 1000, endedAt: 3000 }), answer("Done.")];
  const { sessions, send } = openWorkbench({ "sessions/timeline": () => ({ entries }) });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  entries.push(user(1, "Scheduled"));
  // When this event comes, the page knows only "First". The scheduled request is not in the event
  // and has to be found by another reading.
  await send("s1", running);
  await vi.waitFor(() => expect(shown(session)).toEqual([["First", "answer: Done."], ["Scheduled"]]));
  const [first, scheduled] = session.turns.value;
  // The run must count for the scheduled turn alone: the earlier one is not set running again and
  // keeps its end at 3000.
  expect([first?.running.value, first?.endedAt, scheduled?.running.value]).toEqual([false, 3000, true]);
});

test("a command that the person refused is not told as one that ran", async () => {
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [] } });
  const session = sessions.open("s1");
  // The permission request names no call id. Its tool and the description "rm x" are all that it
  // has in common with step "c1".
  const request = {
    id: "p",
    sessionID: "s1",
    tool: "bash",
    title: "",
    description: "rm x",
    resources: [],
    grantKey: "k",
  };
  await send(
    "s1",
    running,
    { type: "tool-start", callId: "c1", name: "bash", args: { command: "rm x" } },
    { type: "tool-start", callId: "c2", name: "bash", args: { command: "ls" } },
    { type: "permission-asked", request },
    { type: "permission-resolved", requestID: "p", reply: "reject" },
    { type: "tool-end", callId: "c1", name: "bash", output: "denied", isError: true },
  );
  const refused = session.turns.value[0]?.items.value.map(
    (item) => item.kind === "tool" && item.isRefused.value,
  );
  // Only the refused command is marked, although a second "bash" step was open at the same time,
  // and the answered card is gone.
  expect([refused, session.cards.value]).toEqual([[true, false], []]);
});

test("of several edits of a file, those that were refused are shown so, also while an allowed one goes on", () => {
  const session = openWorkbench({ "sessions/timeline": { entries: [] } }).sessions.open("s1");
  // All three edits concern the same file, so their requests look alike except for the id, and the
  // description can't tell the steps apart.
  const request = {
    sessionID: "s1",
    tool: "edit",
    title: "",
    description: "a.ts",
    resources: [],
    grantKey: "k",
  };
  const call = { name: "edit", args: { path: "a.ts" } };
  // Gives the question and its answer as a pair, so no two requests are ever open together.
  const answer = (requestID: string, reply: "once" | "reject"): AgentEvent[] => [
    { type: "permission-asked", request: { id: requestID, ...request } },
    { type: "permission-resolved", requestID, reply },
  ];
  // The replies go to the steps in turn: p1 to c1, p2 to c2 and p3 to c3. The last one comes while
  // c2 is allowed but unfinished, so an open step that already has its permission must be passed
  // over.
  const events: AgentEvent[] = [
    ...["c1", "c2", "c3"].map((callId) => ({ type: "tool-start" as const, callId, ...call })),
    ...answer("p1", "reject"),
    { type: "tool-end", callId: "c1", name: "edit", output: "denied", isError: true },
    ...answer("p2", "once"),
    ...answer("p3", "reject"),
    { type: "tool-end", callId: "c2", name: "edit", output: "", isError: false },
  ];
  for (const [at, event] of events.entries()) applyAgentEvent(session, event, at);
  const steps = session.turns.value[0]?.items.value ?? [];
  expect(steps.map((item) => item.kind === "tool" && item.isRefused.value)).toEqual([true, false, true]);
});

test("an answer to a subagent says nothing of the agent's own command, though both call the same tool", () => {
  const session = openWorkbench({ "sessions/timeline": { entries: [] } }).sessions.open("s1");
  // This marks the request as coming from a subagent. The only "bash" step in the session is the
  // agent's own, and without regard to this field the refusal could land there.
  const subagent = { runId: "r", name: "tester" };
  const request = { id: "p", sessionID: "s1", tool: "bash", title: "", description: "rm x", subagent };
  const events: AgentEvent[] = [
    { type: "tool-start", callId: "c1", name: "bash", args: { command: "npm test" } },
    { type: "permission-asked", request: { ...request, resources: [], grantKey: "k" } },
    { type: "permission-resolved", requestID: "p", reply: "reject" },
  ];
  for (const event of events) applyAgentEvent(session, event, 1000);
  const [command] = session.turns.value[0]?.items.value ?? [];
  expect(command?.kind === "tool" && command.isRefused.value).toBe(false);
});

test("the time that a command takes is counted from the person's permission", () => {
  const session = openWorkbench({ "sessions/timeline": { entries: [] } }).sessions.open("s1");
  const call = { callId: "c1", name: "bash", args: { command: "npm test" } };
  const request = { id: "p", sessionID: "s1", tool: "bash", title: "", description: "npm test" };
  applyAgentEvent(session, { type: "tool-start", ...call }, 1000);
  applyAgentEvent(
    session,
    { type: "permission-asked", request: { ...request, resources: [], grantKey: "k" } },
    1000,
  );
  // The step began at 1000 and was allowed at 60,000. The 59,000 between them were spent waiting
  // for the person, so the start is moved.
  applyAgentEvent(session, { type: "permission-resolved", requestID: "p", reply: "once" }, 60_000);
  expect(session.turns.value[0]?.items.value[0]).toMatchObject({ startedAt: 60_000 });
});

test("an answered card stays away, and one that just opened stays open, whatever the history still says", async () => {
  const card = (id: string) => ({
    id,
    sessionID: "s1",
    tool: "bash",
    title: "t",
    description: "d",
    resources: [],
    grantKey: "k",
  });
  const { sessions } = openWorkbench({
    "sessions/timeline": async (_, play) => {
      // Both events go out before the answer, which still lists "old" and knows nothing of "new".
      // The answer is thus behind the events.
      play.push(agentEvent("s1", { type: "permission-resolved", requestID: "old", reply: "once" }));
      play.push(agentEvent("s1", { type: "permission-asked", request: card("new") }));
      return { entries: [], permissions: [card("old"), card("kept")] };
    },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // The opening reading has played the same events already. Setting the cards back lets the second
  // reading begin with "old" open.
  session.cards.value = [{ kind: "permission", request: card("old") }];
  await sessions.readHistory(session);
  // "old" was answered during the reading and stays away, "kept" is known from the history alone,
  // and "new" from its event alone.
  expect(session.cards.value.map(({ request }) => request.id)).toEqual(["kept", "new"]);
});

test("a card that stayed open is answered under the id that its session has now", async () => {
  const { sessions, vorq, send } = openWorkbench({ "sessions/timeline": { entries: [] } });
  const session = sessions.open("s1");
  const request = { id: "q", sessionID: "s1", questions: [] };
  await send("s1", { type: "question-asked", request });
  // The session goes on under the id "s2", and `formerIds` ties it to the one that is open here.
  vorq.play.push({ kind: "sessions-changed", sessions: [{ ...META, id: "s2", formerIds: ["s1"] }] });
  // The request itself still says "s1", so the place for the answer must be taken from the session
  // and only the request's own id from the card.
  await vi.waitFor(() => expect(answerPlace(session, request)).toEqual({ sessionId: "s2", requestID: "q" }));
});

test("what the history tells of a turn beside the agent's words is shown once, live and after a restart", async () => {
  const note = (note: TimelineNote): TimelineItem => ({ kind: "note", note, partId: "" });
  const entries = [
    user(0, "First"),
    answer("Looking"),
    note({ type: "error", message: "No agenda" }),
    note({ type: "failed", message: "Overloaded" }),
  ];
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [user(0, "First")] } });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Live, both problems come as plain errors. It is the status "error" right after the second that
  // turns it into the "failed" note which the history has.
  await send(
    "s1",
    running,
    { type: "assistant-message", partId: "p", text: "Looking" },
    { type: "error", message: "No agenda" },
    { type: "error", message: "Overloaded" },
    { type: "status", status: "error" },
  );
  const turns = [["First", "answer: Looking", "error", "failed"]];
  expect(shown(session)).toEqual(turns);

  // A second workbench stands for the restart: it has seen no event and builds the same turn from
  // the history alone.
  const again = openWorkbench({ "sessions/timeline": { entries } });
  const opened = again.sessions.open("s1");
  await vi.waitFor(() => expect(shown(opened)).toEqual(turns));
  // Joining the live turn with the stored one must match the notes as well as the answer, though
  // their part ids differ.
  session.turns.value = joinHistory(session.turns.value, turnsOf(entries), []);
  expect(shown(session)).toEqual(turns);
});

test("an output that did not come with the history is read when it is wanted, and stays", async () => {
  // Without an output the step is marked as left out, in the way that the host sends older steps.
  const read = (callId: string, output?: string): TimelineItem => ({
    kind: "tool",
    partId: callId,
    tool: {
      callId,
      name: "read",
      args: {},
      isError: false,
      output: output ?? "",
      ...(!output && { isLeftOut: true }),
    },
  });
  let isAway = true;
  const { sessions, requests } = openWorkbench({
    "sessions/timeline": ({ part }) => {
      if (part === "steps") return { entries: [user(0, "First"), read("a"), read("b"), read("c", "three")] };
      if (isAway) throw new Error("The host is away.");
      return { entries: [read("a", "one"), read("b", "two")] };
    },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const items = session.turns.value.flatMap((turn) => turn.items.value);
  // Step "c" came with its output and is not asked for. The failed reading does not throw; its
  // message stands in place of the two outputs.
  await sessions.readOutputs(session, items);
  expect(shown(session)).toEqual([
    ["First", "read: The host is away.", "read: The host is away.", "read: three"],
  ]);
  isAway = false;
  // Each step asks for its own; they are read together.
  await Promise.all(items.map((item) => sessions.readOutputs(session, [item])));
  // This history again leaves out the outputs of "a" and "b". Those read before must not be lost
  // to it.
  await sessions.readHistory(session);
  expect(shown(session)).toEqual([["First", "read: one", "read: two", "read: three"]]);
  // Nothing is left out any more, so this call must not lead to a request.
  await sessions.readOutputs(session, items);
  // The second pair is a single request although each step asked by itself, and the list ends with
  // the history: the last call added nothing.
  expect(requests("sessions/timeline").map((asked) => asRecord(asked)?.part)).toEqual([
    "steps",
    ["a", "b"],
    ["a", "b"],
    "steps",
  ]);
});

test("a plan is only offered to be carried out when it was told to its end", () => {
  // Builds one turn in plan mode with a finished answer and adds the given ending, so that the
  // ending alone decides the result.
  const after = (...end: TimelineItem[]) =>
    turnsOf([{ ...user(0, "Plan it"), mode: "plan" } as TimelineItem, answer("1. Remove it"), ...end]).map(
      hasPlan,
    );
  const note = (note: TimelineNote): TimelineItem => ({ kind: "note", note, partId: "" });
  // Compacting does not interrupt the plan, while the notes for a cancelled or failed turn below
  // do.
  expect(after(note({ type: "compacted" }))).toEqual([true]);
  expect(after(note({ type: "cancelled" }))).toEqual([false]);
  expect(after(note({ type: "failed", message: "" }))).toEqual([false]);
  // The first text is whole, but the last one was cut off, so the plan as a whole was not told to
  // its end.
  expect(after({ kind: "assistant", text: "2.", partId: "", cutOff: true })).toEqual([false]);
  // The workbench was closed before the agent went on.
  const look = { callId: "c", name: "read", args: {}, output: "text" };
  expect(after({ kind: "tool", partId: "t", tool: look })).toEqual([false]);
});
