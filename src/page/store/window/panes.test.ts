/*
 * Tests which sessions the panes show, what the host is told about them, and what comes back after
 * a restart. Each test opens a workbench on a played recording, acts through its stores, and reads
 * the panes as short names. A restart is a second workbench on the same storage, so what is to
 * come back has to be stored before it opens.
 */
import { expect, test, vi } from "vitest";
import { STUCK } from "../../../shared/protocol/ipc-protocol.ts";
import { connectHost } from "../../host/bridge.ts";
import { playRecording } from "../../host/play-recording.ts";
import type { Recording } from "../../host/recording.ts";
import { createLayout } from "../kept/layout.ts";
import { memory } from "../kept/storage.fixture.ts";
import { createWorkbench } from "../workbench.ts";

/**
 * The times are equal, so no session is newer than another, and the tests expect the order of this
 * list.
 */
const sessions = ["a", "b", "c"].map((id) => ({
  ...{ id, title: id, cwd: "/work", status: "idle" as const },
  ...{ createdAt: 1, updatedAt: 1 },
}));

/**
 * Called again with the same storage, this acts as a restart: the host connection, the workbench
 * and the layout's second memory are new. The defaults are made anew for each call, so tests that
 * pass no storage share nothing.
 */
async function openWorkbench(storage = memory(), agentPanes = 1, answers: Recording["answers"] = {}) {
  const vorq = playRecording({
    answers: { "sessions/list": { sessions }, "sessions/timeline": { entries: [] }, ...answers },
    settings: { agentPanes },
  });
  const layout = createLayout(storage, memory());
  const workbench = createWorkbench(connectHost(vorq, queueMicrotask), [], layout);
  await workbench.sessions.refresh(true);
  // Gives the panes in order with the focused one in brackets: b in focus beside a reads as "[b]",
  // "a".
  const shown = () =>
    workbench.panes.sessions.value.map((session) => {
      // A draft has a null id until it becomes a session.
      const name = session.id.value ?? "new";
      return session === workbench.panes.focused.value ? `[${name}]` : name;
    });
  // A request goes out at each change of what is visible, so the last one holds the present state.
  const seen = () => vorq.calls.findLast(({ method }) => method === "app/shell/visible")?.params;
  return { ...workbench, shown, seen };
}

test("more panes show the newest sessions, then a new one; fewer keep the focused one", async () => {
  const { go, layout, panes, settings, shown, seen } = await openWorkbench();
  go.toSession("b");
  panes.setCount(2);
  expect(shown()).toEqual(["[b]", "a"]);
  panes.setCount(4);
  expect(shown()).toEqual(["[b]", "a", "c", "new"]);
  await vi.waitFor(() => expect(settings.current.value.agentPanes).toBe(4));
  // Four panes are shown but three ids are sent, since the draft has none.
  expect(seen()).toEqual({ sessionIds: ["b", "a", "c"] });

  go.toSession("c");
  panes.fit.value = false;
  // Session c already has a pane, so only the focus moves. When the panes don't fit, all four stay
  // in the list, but the host hears only of the focused one.
  expect([shown(), seen()]).toEqual([["b", "a", "[c]", "new"], { sessionIds: ["c"] }]);
  layout.panel.value = "changes";
  panes.setCount(1);
  expect([shown(), layout.panel.value]).toEqual([["[c]"], "changes"]);
  panes.setCount(2);
  // Going down to one pane left the panel open; going up to two closes it.
  expect(layout.panel.value).toBeNull();

  layout.panel.value = "changes";
  panes.fit.value = true;
  go.toNewSession();
  panes.setCount(4);
  expect(layout.panel.value).toBeNull();
});

test("a session opens in its pane, else in place of the focused one; all is there after a restart", async () => {
  const storage = memory();
  const { go, layout, panes, shown } = await openWorkbench(storage, 2);
  go.toSession("a");
  expect(shown()).toEqual(["new", "[a]"]);
  go.toSession("b");
  // Neither pane shows b, so it takes the place of a, which has the focus.
  expect(shown()).toEqual(["new", "[b]"]);
  go.toNewSession();
  // The draft is still in the first pane, so the focus goes there and b stays.
  expect(shown()).toEqual(["[new]", "b"]);
  go.toSession("c");
  panes.focus(panes.sessions.value[1] ?? panes.focused.value);
  layout.save();
  expect((await openWorkbench(storage, 2)).shown()).toEqual(["c", "[b]"]);
});

test("a window that hung opens without what it showed then, and the next one with what it shows", async () => {
  const storage = memory();
  const { go, layout } = await openWorkbench(storage);
  go.toSession("a");
  layout.panel.value = "changes";
  layout.save();
  // Sets the mark of a hung window by hand, after the layout with session a and its panel was
  // stored.
  storage.setItem(STUCK, "true");
  const after = await openWorkbench(storage);
  expect([after.shown(), after.layout.panel.value]).toEqual([["[new]"], null]);
  after.go.toSession("b");
  after.layout.save();
  // The mark affects one start only: this third workbench shows b again.
  expect((await openWorkbench(storage)).shown()).toEqual(["[b]"]);
});

test("what was written stays after a restart; what waited for a turn is not sent by surprise", async () => {
  const storage = memory();
  const { layout, sessions: opened } = await openWorkbench(storage);
  const session = opened.open("a");
  const writing = (text: string) => ({ text, references: [], attachments: [] });
  session.writing.value = writing("half a thought");
  session.followUps.value = [writing("then the tests")];
  layout.save();
  const again = (await openWorkbench(storage)).sessions.open("a");
  // The waiting follow-up goes before the unfinished text, with a blank line between them, and the
  // queue is left empty.
  expect([again.writing.value.text, again.followUps.value]).toEqual(["then the tests\n\nhalf a thought", []]);
});

test("what the host had not got when it ended stands in the console again", async () => {
  const storage = memory();
  const { chats, conversation, layout, sessions: opened } = await openWorkbench(storage);
  const session = opened.draft();
  const chat = chats.unsent.peek();
  session.writing.value = { text: "tidy up the cart", references: [], attachments: [] };
  chat.text.value = "why is it slow?";
  layout.save();
  // Neither sending is awaited, so the next workbench opens without waiting for them to end.
  void conversation.send(session);
  void chats.send(chat);
  const again = await openWorkbench(storage);
  const texts = [again.sessions.draft().writing.value.text, again.chats.unsent.peek().text.value];
  expect(texts).toEqual(["tidy up the cart", "why is it slow?"]);
});

test("what was sent just before the browser was killed does not stand in the console again", async () => {
  const writing = (text: string) => ({ text, references: [], attachments: [] });
  const storage = memory();
  const { layout, sessions: opened } = await openWorkbench(storage);
  const [draft, a, b] = [opened.draft(), opened.open("a"), opened.open("b")];
  draft.writing.value = writing("tidy up");
  a.writing.value = writing("go on");
  b.writing.value = writing("go on");
  layout.keepFollowUps("draft-2", [writing("another one")]);
  layout.keepDraft("draft-2", writing("and then"));
  // The browser has not stored what came after this.
  layout.save();
  // Session a names both drafts as its former ids, which tells the page that they were sent.
  const begun = sessions.map((meta) => ({ ...meta, formerIds: [draft.draftId, "draft-2"] }));
  const again = await openWorkbench(storage, 1, {
    "sessions/list": { sessions: begun.slice(0, 1) },
    "sessions/timeline": ({ sessionId }) => {
      // The request in a is stamped when the timeline is read, thus after the save; the one in b
      // is a minute older than that.
      const at = sessionId === "a" ? Date.now() : Date.now() - 60_000;
      return { entries: [{ kind: "user", text: "go on", partId: "u", turnIndex: 0, at }] };
    },
  });
  // Of what was stored for the two drafts, "tidy up" and "another one" are gone, and only the text
  // kept by keepDraft returns.
  expect(again.sessions.draft().writing.value.text).toBe("and then");
  const left = ["a", "b"].map((id) => again.sessions.open(id));
  // The stored text can be compared with the timeline only once that is read, so an earlier check
  // could still find "go on" in a.
  await vi.waitFor(() => expect(left.map(({ history }) => history.value)).toEqual(["read", "read"]));
  // The second one was written after that request.
  expect(left.map((session) => session.writing.value.text)).toEqual(["", "go on"]);
});

test("a request that an ending host gives back is stored at every moment", async () => {
  const storage = memory();
  const { conversation, layout, sessions: opened } = await openWorkbench(storage);
  const session = opened.draft();
  session.writing.value = { text: "tidy up the cart", references: [], attachments: [] };
  layout.save();
  const moments: string[] = [];
  const set = storage.setItem;
  // Takes a copy of the whole storage after each write, since the text may move from one key to
  // another and has to be under at least one of them at each step.
  storage.setItem = (name, value) => {
    set(name, value);
    const names = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? "");
    moments.push(names.map((key) => storage.getItem(key)).join());
  };
  // Awaited only after the save below, so that the save happens while the request is still under
  // way.
  const sent = conversation.send(session);
  // As at the end of the application.
  layout.save();
  await sent;
  expect(session.writing.value.text).toBe("tidy up the cart");
  // Without any writes, the check below would pass on an empty list.
  expect(moments.length).toBeGreaterThan(1);
  expect(moments.filter((stored) => !stored.includes("tidy up the cart"))).toEqual([]);
});

test("from the settings one goes back to the conversation beside which they were opened", async () => {
  const { go } = await openWorkbench();
  go.toTab("chat", "c1");
  go.toTab("settings");
  go.toTab("settings", "models");
  // Settings pages leave the remembered chat as it is, so moving on to "models" does not lose c1.
  expect(go.home.value).toBe("chat");
  go.toHome();
  expect(go.place.value).toEqual({ tab: "chat", page: "c1" });
  go.toSession("a");
  go.toTab("settings");
  go.toHome();
  // Visiting a session cleared the remembered chat, so the way home now leads to the agent tab.
  expect(go.place.value.tab).toBe("agent");
});
