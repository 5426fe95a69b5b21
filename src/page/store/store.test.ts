/*
 * Runs a workbench against played host answers and checks what the store makes of requests, events
 * and lists. A test hands openWorkbench its answers, acts through the returned parts and may push
 * events. It then compares what the session shows, in short form, with what reached the host.
 * Events and answers come by separate ways, so several tests turn on their order, such as an event
 * that arrives before the answer to its request.
 */
import { expect, test, vi } from "vitest";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { SkillListing } from "../../shared/skills/skill-requests.ts";
import type { TimelineItem } from "../../shared/timeline/timeline-item.ts";
import { connectHost } from "../host/bridge.ts";
import { playRecording } from "../host/play-recording.ts";
import { agentEvent, type Recording } from "../host/recording.ts";
import { createLayout } from "./layout.ts";
import type { Session } from "./session.ts";
import { createWorkbench } from "./workbench.ts";

const META = {
  id: "s1",
  cwd: "/work",
  title: "A session",
  status: "idle" as const,
  createdAt: 1,
  updatedAt: 1,
};

/**
 * A test's own answers are spread last, so its sessions/list replaces the one with META.
 * afterFrame is what the host waits for before it shows events; a function that does nothing keeps
 * them back until host.settle.
 */
function openWorkbench(
  answers: Recording["answers"],
  settings: Recording["settings"] = {},
  afterFrame = queueMicrotask,
) {
  const vorq = playRecording({ answers: { "sessions/list": { sessions: [META] }, ...answers }, settings });
  const workbench = createWorkbench(connectHost(vorq, afterFrame), [], createLayout(undefined, undefined));
  // The key is a session's id or its draft id. All events of one call are pushed before the host
  // settles, so they are applied once the caller has awaited this.
  const send = async (key: string, ...events: AgentEvent[]) => {
    for (const event of events) vorq.play.push(agentEvent(key, event));
    await vi.waitFor(() => workbench.host.settle());
  };
  const requests = (method: string) =>
    vorq.calls.filter((call) => call.method === method).map(({ params }) => params);
  return { ...workbench, vorq, send, requests };
}

/** What the session shows, in short. */
const shown = (session: Session) =>
  session.turns.value.map(({ request, items }) => [
    request?.text ?? "",
    ...items.value.map((item) => {
      if (item.kind === "answer" || item.kind === "thought") return `${item.kind}: ${item.text.value}`;
      if (item.kind === "tool") return `${item.name}: ${item.result.value?.output ?? "…"}`;
      return item.kind === "note" ? item.note.type : item.kind;
    }),
  ]);

const write = (session: Session, text: string) => {
  session.writing.value = { text, references: [], attachments: [] };
};

/**
 * Turns count from 0, so a request that follows a history with only user(0) is sent with turnIndex
 * 1.
 */
const user = (turnIndex: number, text: string): TimelineItem => ({
  kind: "user",
  text,
  partId: `u${turnIndex}`,
  turnIndex,
});
const answer = (text: string): TimelineItem => ({ kind: "assistant", text, partId: text });
const running: AgentEvent = { type: "status", status: "running" };
/**
 * Two events end a run: the status tells how, and done closes it. A stopped run has cancelled in
 * place of the first.
 */
const done: AgentEvent[] = [{ type: "status", status: "done" }, { type: "done" }];

test("a new session keeps everything that comes under its draft and under its id", async () => {
  const { sessions, conversation, send, vorq, requests } = openWorkbench({
    "agent/start": async ({ draftId }, play) => {
      play.push(agentEvent(draftId, running));
      play.push(agentEvent(draftId, { type: "assistant-delta", partId: "p", text: "One " }));
      await play.wait(5);
      return { sessionId: "new" };
    },
  });
  const session = sessions.draft();
  write(session, "  Begin  ");
  const sent = conversation.send(session);
  // Nothing has been awaited since send was called: the console is emptied and the status set at
  // once, before the host answers.
  expect([session.writing.value.text, session.status.value]).toEqual(["", "running"]);
  await sent;
  // The id comes twice, in the answer and in this push, and the second naming must do no harm.
  // Then one event comes under the new id and one still under the draft's; both belong to this
  // session. The two deltas share part id p and so become one answer.
  vorq.play.push({ kind: "session-adopted", draftId: session.draftId, sessionId: "new", turnId: "t" });
  await send("new", { type: "assistant-delta", partId: "p", text: "two" });
  await send(session.draftId, { type: "tool-start", callId: "c", name: "read", args: {} });

  expect(sessions.byKey("new")).toBe(session);
  expect(shown(session)).toEqual([["Begin", "answer: One two", "read: …"]]);
  expect(requests("agent/start")).toMatchObject([{ cwd: "", prompt: "Begin", mode: "build", turnIndex: 0 }]);
  expect(sessions.draft()).not.toBe(session);

  await send("new", ...done);
  write(session, "Go on");
  await conversation.send(session);
  // Under its draft it would be counted as another new session.
  expect(requests("agent/start").at(-1)).toMatchObject({ draftId: "new", sessionId: "new" });
});

test("a new session begins where the last one did, also when it is sent before the folders are known", async () => {
  const { projects, sessions, conversation, requests } = openWorkbench({
    "workspace/recents": { dirs: ["/shop", "/blog"] },
    "app/git/worktrees": { worktrees: [] },
    "git/info": {},
    "agent/start": ({ draftId }) => ({ sessionId: `of ${draftId}` }),
  });
  const begin = async (folder?: string) => {
    const session = sessions.draft();
    if (folder) projects.choose(session, folder);
    write(session, "go");
    await conversation.send(session);
  };
  // Not awaited, so the first begin sends before the recent folders have arrived, and its start
  // still has to carry /shop, the first of them. The third call names no folder and takes over
  // /blog from the second.
  void projects.read();
  await begin();
  await begin("/blog");
  await begin();
  expect(requests("agent/start").map((params) => (params as { cwd: string }).cwd)).toEqual([
    "/shop",
    "/blog",
    "/blog",
  ]);
});

test("a folder is picked in one dialog, however often one clicks", async () => {
  const { projects, requests } = openWorkbench({ "workspace/pickFolder": { path: "/shop" }, "git/info": {} });
  // Both calls are made before either has an answer, so the second has to share the first one's
  // dialog and its result.
  expect(await Promise.all([projects.pick(), projects.pick()])).toEqual(["/shop", "/shop"]);
  expect(requests("workspace/pickFolder")).toHaveLength(1);
});

test("a request that begins with a path is a request, also where there are no skills", async () => {
  const { projects, sessions, conversation, requests } = openWorkbench({
    "skills/list": () => {
      // Listing the skills fails here. A leading slash could call a skill, but the failure must
      // not keep the text from being sent as it is.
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

test("a skill is called by its id where several have its name; a mentioned file is none", async () => {
  const skill = { id: "global/agents/plan", name: "plan" } as SkillListing;
  const { projects, sessions, conversation, requests } = openWorkbench({
    "skills/list": { skills: [skill] },
    "skills/prompt": { prompt: "expanded" },
    "agent/start": { sessionId: "new" },
  });
  // The first text names the skill's full id and is replaced by its prompt, with the words after
  // it as args. The second only ends in the skill's name, so it goes out unchanged and
  // skills/prompt is asked once.
  for (const text of ["@global/agents/plan the move", "@src/plan the move"]) {
    const session = sessions.draft();
    projects.choose(session, "/work");
    write(session, text);
    await conversation.send(session);
  }
  expect(requests("skills/prompt")).toMatchObject([{ name: "global/agents/plan", args: "the move" }]);
  expect(requests("agent/start")).toMatchObject([{ prompt: "expanded" }, { prompt: "@src/plan the move" }]);
});

test("what the agent never got stands in the console again, whoever stopped it", async () => {
  const { sessions, conversation, send, vorq } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": { entries: [user(0, "First"), answer("Done.")], unsent: [] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  write(session, "Second");
  await conversation.send(session);
  // The history has turn 0, so Second is turn 1, the index that the returned request names. Its
  // turn leaves the session and its text moves to the console, without being started again.
  await send(
    "s1",
    { type: "request-returned", request: { text: "Second", turnIndex: 1 } },
    { type: "status", status: "cancelled" },
  );
  expect([shown(session), session.writing.value.text]).toEqual([[["First", "answer: Done."]], "Second"]);
  expect(vorq.calls.filter(({ method }) => method === "agent/start")).toHaveLength(1);
  // A window that was killed while it saved has kept the beginning.
  write(session, "Thi");
  // Thi is the beginning of Third, so the whole text replaces it; joining the two would leave the
  // fragment in front.
  await send("s1", { type: "request-returned", request: { text: "Third", turnIndex: 1 } });
  expect(session.writing.value.text).toBe("Third");
});

test("a session that belongs to an account which left is closed", async () => {
  let listed = [META, { ...META, id: "s2" }];
  const { go, panes, sessions, vorq, host } = openWorkbench({
    "sessions/list": () => ({ sessions: listed }),
    "sessions/timeline": { entries: [] },
  });
  // s1 is in a list that was read before it goes missing from one. The played answer reads the
  // variable at each call, so a later reading agrees with the push.
  await sessions.refresh(true);
  go.toSession("s1");
  listed = listed.slice(1);
  vorq.play.push({ kind: "sessions-changed", sessions: listed });
  host.settle();
  await vi.waitFor(() => expect(sessions.byKey("s1")).toBeUndefined());
  expect(panes.focused.value.id.value).toBeNull();
});

test("a request that cannot start goes back to the console with the reason", async () => {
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
  // The answer is there before the frame that would show what came before it.
  const { sessions, conversation, host } = openWorkbench(answers, {}, () => undefined);
  const session = sessions.draft();
  write(session, "Begin");
  const sent = conversation.send(session);
  // send is still under way, so this stands in the console when Begin comes back. Begin is put in
  // front of it, and neither text is lost.
  write(session, "typed since");
  await sent;
  // Without frames, events can be held until here, after the failure has been dealt with. They
  // include running and error, and must neither bring the turn back nor change the idle status.
  host.settle();
  expect(session.writing.value.text).toBe("Begin\n\ntyped since");
  expect([session.problem.value, session.status.value, shown(session)]).toEqual([
    "No credential.",
    "idle",
    [],
  ]);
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
  for (const text of ["Third", "Fourth"]) {
    write(session, text);
    await conversation.send(session);
  }
  expect(session.followUps.value.map(({ text }) => text)).toEqual(["Third", "Fourth"]);

  // The end of a run lets out one text: Third starts as turn 2, and Fourth waits for that run. As
  // it is then cancelled, Fourth stays a follow-up and the number of starts remains two.
  await send("s1", ...done);
  await vi.waitFor(() => expect(requests("agent/start")).toHaveLength(2));
  expect(requests("agent/start")).toMatchObject([
    { sessionId: "s1", prompt: "Second", turnIndex: 1 },
    { prompt: "Third", turnIndex: 2 },
  ]);
  await send("s1", { type: "status", status: "cancelled" }, { type: "done" });
  expect(requests("agent/start")).toHaveLength(2);
  expect(session.followUps.value).toHaveLength(1);
});

test("a text delivered at once joins the running turn, or starts one that has just ended", async () => {
  let hasEnded = false;
  const { sessions, conversation, send, requests } = openWorkbench(
    {
      "agent/start": { sessionId: "s1" },
      "sessions/timeline": { entries: [] },
      "agent/steer": async (_, play) => {
        // The first steer is accepted. Once hasEnded is set, the end of the run is pushed before
        // the steer fails, and the short wait gives those events time to arrive first.
        if (!hasEnded) return {};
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
  // Plan is for the next turn. The steered text still goes with build, the mode of the running
  // one, but has a turnIndex of its own, and the answer that follows is shown under it.
  session.mode.value = "plan";
  write(session, "Second");
  await conversation.send(session);
  expect(requests("agent/steer")).toMatchObject([{ prompt: "Second", mode: "build", turnIndex: 1 }]);
  await send("s1", { type: "assistant-message", partId: "p", text: "Both." });
  expect(shown(session)).toEqual([["First"], ["Second", "answer: Both."]]);

  hasEnded = true;
  write(session, "Third");
  await conversation.send(session);
  // The ended run did not take Third, so it is started instead, now with plan. First and Second
  // are turns 0 and 1, which makes it turn 2.
  expect(requests("agent/start")).toMatchObject([
    { prompt: "First" },
    { prompt: "Third", mode: "plan", turnIndex: 2 },
  ]);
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
  // The last argument asks for the files to be restored too. The rewind answers with a new session
  // id and a mode, and the start that follows has to use both: s2 and plan.
  await conversation.edit(session, 1, { text: "Second", references: [], attachments: [] }, true);
  expect(requests("agent/rewind")).toEqual([{ sessionId: "s1", turnIndex: 1, restoreFiles: true }]);
  expect(requests("agent/start")).toMatchObject([
    { sessionId: "s2", prompt: "Second", turnIndex: 1, mode: "plan" },
  ]);
  // Turn 1 and everything after it have made room, so Third is gone too. The locked file is
  // reported as a problem but does not stop the request.
  expect(shown(session)).toEqual([["First", "answer: Yes."], ["Second"]]);
  expect(session.problem.value).toBe("One file is locked.");
  // The same Session object goes on under the new id, so whoever holds it still has the right one.
  expect(sessions.byKey("s2")).toBe(session);
});

test("a request whose files were undone is known as such after a restart", async () => {
  const { sessions } = openWorkbench({
    "sessions/timeline": { entries: [user(0, "First"), user(1, "Second")], undone: [1] },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  expect(session.turns.value.map((turn) => turn.isUndone.value)).toEqual([false, true]);
});

test("reading the history in the middle of a turn loses nothing and doubles nothing", async () => {
  // The host's side of the conversation, which grows below. Each answer copies it, so what an
  // earlier reading received does not change afterwards.
  const entries: TimelineItem[] = [user(0, "First"), answer("Done.")];
  const { sessions, conversation, send } = openWorkbench({
    "agent/start": { sessionId: "s1" },
    "sessions/timeline": () => ({ entries: [...entries] }),
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  const first = session.turns.value[0];
  write(session, "Second");
  await conversation.send(session);
  await send(
    "s1",
    { type: "assistant-message", partId: "a", text: "I look." },
    { type: "tool-start", callId: "c1", name: "read", args: {} },
    { type: "error", message: "A connector is missing." },
    { type: "tool-start", callId: "c2", name: "bash", args: {} },
    { type: "assistant-delta", partId: "b", text: "Half of " },
  );
  const whole = [
    ["First", "answer: Done."],
    ["Second", "answer: I look.", "read: …", "error", "bash: …", "answer: Half of "],
  ];

  // The host has none of the turn yet, then the request, then a part of the work.
  const stages: TimelineItem[][] = [
    [],
    [user(1, "Second")],
    [
      answer("I look."),
      { kind: "tool", partId: "t", tool: { callId: "c1", name: "read", args: {}, output: "text" } },
    ],
  ];
  for (const stage of stages) {
    // The stages add up: after the third, the host also has Second, its first answer and the
    // finished read call. That answer has another part id than the live one, its text instead of
    // a, and still must not appear twice. The error, the bash call and the half answer are missing
    // at the host and have to stay.
    entries.push(...stage);
    await sessions.readHistory(session);
    // Only the third stage has more than one entry. It brings the output of c1, so place 2 of the
    // second row changes from an ellipsis to text.
    expect(shown(session)).toEqual(stage.length > 1 ? [whole[0], whole[1]?.with(2, "read: text")] : whole);
  }
  // The rest of part b has to find its half answer after three readings. The first turn must even
  // be the same object as before them.
  await send("s1", { type: "assistant-delta", partId: "b", text: "it." }, ...done);
  expect(shown(session)[1]?.at(-1)).toBe("answer: Half of it.");
  expect(session.turns.value[0]).toBe(first);
});

test("a turn that ends while its history is read is read once more", async () => {
  const entries: TimelineItem[] = [user(0, "First")];
  const { sessions, send, requests } = openWorkbench({
    "sessions/list": { sessions: [{ ...META, status: "running" }] },
    "sessions/timeline": async (_, play) => {
      // Copied before the ending is added: this answer lacks it, while the events already tell of
      // it and close the run. The last answer must be shown in the end, and only once.
      const early = [...entries];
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
  expect(shown(session)).toEqual([["First", "answer: The end."]]);
});

test("a command that the person refused is not told as one that ran", async () => {
  const { sessions, send } = openWorkbench({ "sessions/timeline": { entries: [] } });
  const session = sessions.open("s1");
  // The request names no call. Its tool fits both bash calls, and only the description, rm x,
  // points to c1; so c1 is marked as refused and c2 is not.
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
  expect([refused, session.cards.value]).toEqual([[true, false], []]);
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
      // These arrive while the history is being read, so the answer below is already out of date:
      // it still lists old and does not have new.
      play.push(agentEvent("s1", { type: "permission-resolved", requestID: "old", reply: "once" }));
      play.push(agentEvent("s1", { type: "permission-asked", request: card("new") }));
      return { entries: [], permissions: [card("old"), card("kept")] };
    },
  });
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  // Makes old an open card again, so that the second reading begins with one that is answered
  // while it runs. Then old has to go, kept comes from the history and new from the event.
  session.cards.value = [{ kind: "permission", request: card("old") }];
  await sessions.readHistory(session);
  expect(session.cards.value.map(({ request }) => request.id)).toEqual(["kept", "new"]);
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
  // The test does not open the session again: this push has to make the page read a conversation
  // that was unavailable before.
  vorq.play.push({ kind: "sessions-changed", sessions: [META], withheld: 0 });
  await vi.waitFor(() => expect(shown(session)).toEqual([["First"]]));
  expect(sessions.withheld.value).toBe(0);
});

test("an archived session works in its own folder, also when it was open before the list came", async () => {
  const meta = { ...META, archived: true as const };
  const { sessions } = openWorkbench({ "sessions/list": { sessions: [meta, { ...meta, id: "s2" }] } });
  // No list has come yet, so the folder is unknown when s1 is opened and has to be filled in by
  // the list. s2 is opened afterwards and gets its folder at once.
  const early = sessions.open("s1");
  await sessions.readList();
  expect([early.folder.value, sessions.open("s2").folder.value]).toEqual(["/work", "/work"]);
});

test("a request stays in sight while the conversation is still being read", async () => {
  // Hides the helper of the same name in this test. Calling it lets the history arrive, so the
  // test decides how long the reading takes.
  let answer = () => {};
  const read = new Promise<void>((resolve) => (answer = resolve));
  const { conversation, requests, sessions } = openWorkbench({
    "sessions/timeline": () => read.then(() => ({ entries: [user(0, "First")] })),
    "agent/start": { sessionId: "s1" },
  });
  const session = sessions.open("s1");
  write(session, "Second");
  const sent = conversation.send(session);
  // The request cannot start yet, as its turn index depends on the history; until then it is shown
  // among the follow-ups. With First read as turn 0, it starts as turn 1.
  await vi.waitFor(() => expect(session.followUps.value).toMatchObject([{ text: "Second" }]));
  answer();
  await sent;
  expect([shown(session), session.followUps.value]).toEqual([[["First"], ["Second"]], []]);
  expect(requests("agent/start")).toMatchObject([{ turnIndex: 1 }]);
});

test("who goes on with an archived session finds it among the others again", async () => {
  let archived = true;
  const { conversation, requests, sessions } = openWorkbench({
    "sessions/list": () => ({ sessions: [archived ? { ...META, archived } : META] }),
    "sessions/setArchived": (params) => {
      // The played host remembers the change, so a list read after this has the session without
      // the mark. No push announces it here; the page has to bring both its lists up to date by
      // itself.
      archived = params.archived === true;
      return {};
    },
    "sessions/timeline": { entries: [] },
    "agent/start": { sessionId: "s1" },
  });
  await sessions.readList();
  await conversation.sendText(sessions.open("s1"), "Go on");
  expect(requests("sessions/setArchived")).toEqual([{ sessionId: "s1", archived: false }]);
  expect([sessions.list.value, sessions.archived.value]).toEqual([[META], []]);
});

test("the budget follows the runs, stays in sight when it can't be read, and leaves with its account", async () => {
  const known = { budgets: [], currency: "BRL", primary: null };
  let answer: typeof known | null = known;
  const { budget, send, vorq } = openWorkbench({ "app/budgets/list": () => ({ summary: answer }) });
  await send("s1", running, ...done);
  await vi.waitFor(() => expect(budget.summary.value).toEqual(known));
  // A null answer to a reading leaves the last known budget in sight. The same null in a push
  // removes it.
  answer = null;
  await budget.read();
  expect(budget.summary.value).toEqual(known);
  vorq.play.push({ kind: "budgets-changed", summary: null });
  await vi.waitFor(() => expect(budget.summary.value).toBeNull());
});
