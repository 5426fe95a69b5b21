/*
 * Runs the chat store against a host whose answers come from a table, to check what becomes of
 * text, answers and pictures when requests, pushes and page loads overlap. `start` builds the
 * store for a test; `tell` sends a push, which waits until `nextFrame` or the answer to a request
 * delivers it. Several tests therefore leave a `send` or `retry` pending and act in between. A
 * second `start` with the same drafts and answers plays the page that opens after the first.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { ChatEvent, ChatMessage } from "../../../shared/chat/chat.ts";
import { connectHost } from "../../host/bridge.ts";
import { playRecording } from "../../host/play-recording.ts";
import type { Recording } from "../../host/recording.ts";
import { keepDrafts } from "../kept/kept-drafts.ts";
import { memory } from "../kept/storage.fixture.ts";
import { openWorkbench, write } from "../workbench.fixture.ts";
import { NOTHING_WRITTEN } from "../writing/writing.ts";
import { createChats } from "./chats.ts";

const message = (id: string, role: ChatMessage["role"], content: string): ChatMessage => ({
  id,
  role,
  content,
  createdAt: 1,
  attachments: [],
});

/**
 * `answers` is spread last, so a test can replace the empty list, which is needed because a
 * successful question reads the list again.
 */
function start(answers: Recording["answers"], drafts = keepDrafts(undefined, undefined)) {
  const vorq = playRecording({ answers: { "app/chat/list": { conversations: [] }, ...answers } });
  const frames: (() => void)[] = [];
  const chats = createChats(connectHost(vorq, queueMicrotask), drafts, (run) => frames.push(run));
  return {
    chats,
    tell: (event: ChatEvent) => vorq.play.tell({ kind: "chat", event }),
    nextFrame: () => {
      // `splice(0)` empties the queue before anything runs, so a callback queued meanwhile waits
      // for the next call.
      for (const run of frames.splice(0)) run();
    },
  };
}

/**
 * Has to equal the id in `created`, since events find their conversation by it.
 */
const conversationId = "c";
const delta = (messageId: string, text: string): ChatEvent => ({
  kind: "delta",
  conversationId,
  messageId,
  delta: text,
});
const created = { conversation: { id: "c", title: "", createdAt: 1, updatedAt: 1, model: "", messages: [] } };

// `send` waits while the history is "reading". Otherwise the loaded messages would replace the
// question, and the request would carry the model "".
test("a question asked before the conversation has come follows it, and goes to its model", async () => {
  const asked: unknown[] = [];
  const { chats } = start({
    "app/chat/load": async (_, play) => {
      await play.wait(5);
      const messages = [message("q1", "user", "why"), message("a1", "assistant", "because")];
      return { conversation: { ...created.conversation, model: "sonda-3-leve", messages } };
    },
    "app/chat/send": ({ model }) => {
      asked.push(model);
      return { message: message("q2", "user", "really"), answering: "a2" };
    },
  });
  const chat = chats.open("c");
  chat.text.value = "really";
  await chats.send(chat);
  expect(chat.entries.peek().map(({ text }) => text.peek())).toEqual(["why", "because", "really"]);
  expect([chat.answering.peek(), asked]).toEqual(["a2", ["sonda-3-leve"]]);
});

test("an answer that was replaced writes nothing into the one that follows", async () => {
  let answer = 0;
  const { chats, tell, nextFrame } = start({
    "app/chat/create": () => created,
    "app/chat/send": () => ({ message: message("q", "user", "why"), answering: `a${++answer}` }),
    "app/chat/retry": () => ({ answering: `a${++answer}` }),
  });
  const chat = chats.unsent.peek();
  const texts = () => chat.entries.peek().map(({ text }) => text.peek());
  chat.text.value = "why";
  await chats.send(chat);
  tell(delta("a1", "old"));
  nextFrame();
  expect(texts()).toEqual(["why", "old"]);

  // `retry` sets `answering` to a temporary id at once, but the entry of a1 stays until a2 begins.
  // So " older" still goes to a1, giving "old older", and the first piece of a2 removes what
  // stands behind the question before "new" is added.
  const retried = chats.retry(chat);
  tell(delta("a1", " older"));
  await retried;
  // `answering` is "a2" by now, and "done" clears it only for the same id, so the late end of a1
  // leaves a2 running.
  tell({ kind: "done", conversationId, messageId: "a1" });
  tell(delta("a2", "new"));
  nextFrame();
  expect(texts()).toEqual(["why", "new"]);
  expect(chat.answering.peek()).toBe("a2");
});

test("a conversation that is opened in mid-answer shows each piece once", async () => {
  const answering = { ...created.conversation, messages: [message("a", "assistant", "one two")] };
  const { chats, tell, nextFrame } = start({
    "app/chat/load": () => ({ conversation: answering, answering: "a" }),
  });
  const chat = chats.open("c");
  // The host sent this event before its answer, which already includes it.
  tell(delta("a", " two"));
  await expect.poll(() => chat.history.peek()).toBe("read");
  tell(delta("a", " three"));
  // If " two" were still waiting for this frame, the text would become "one two two three". It was
  // delivered before the loaded messages were applied, when there was no entry or expected answer
  // to take it.
  nextFrame();
  expect(chat.entries.peek()[0]?.text.peek()).toBe("one two three");
});

// A reply without `answering` counts as a failure: the conversation is read again, here without
// messages, and `send` gives the text back.
test("what was not kept stands in the console again, before what was written meanwhile", async () => {
  const { chats } = start({
    "app/chat/create": () => created,
    "app/chat/send": () => ({}),
    "app/chat/load": () => created,
  });
  const chat = chats.unsent.peek();
  chat.text.value = "first";
  const sending = chats.send(chat);
  // `send` has already taken "first" and emptied the field, since a chat without an id has no
  // history to wait for.
  chat.text.value = "second";
  await sending;
  expect([chat.text.peek(), chat.entries.peek().length, chat.answering.peek()]).toEqual([
    "first\nsecond",
    0,
    null,
  ]);
  expect(chats.open("c")).toBe(chat);
  expect(chats.unsent.peek().text.peek()).toBe("");
});

test("two messages that are sent before the host has answered begin one conversation, and both are kept until then", async () => {
  let begun = 0;
  const sent: unknown[] = [];
  const drafts = keepDrafts(undefined, undefined);
  // "chat " is the draft key of a chat without an id. `send` determines the key once, so both
  // messages stay under it after the id is known.
  const kept = () => drafts.followUps().get("chat ") ?? [];
  const answers: Recording["answers"] = {
    "app/chat/create": () => ({ conversation: { ...created.conversation, id: `c${++begun}` } }),
    "app/chat/send": ({ id, text }) => {
      sent.push([id, text, kept().some((waiting) => waiting.text === text)]);
      return { message: message(text, "user", text), answering: `a ${text}` };
    },
  };
  const { chats } = start(answers, drafts);
  const chat = chats.unsent.peek();
  // Both calls begin before the chat has an id. If each created a conversation, the second message
  // would arrive with "c2".
  const sending = ["first", "second"].map((text) => {
    chat.text.value = text;
    return chats.send(chat);
  });
  await Promise.all(sending);
  expect(sent).toEqual([
    ["c1", "first", true],
    ["c1", "second", true],
  ]);
  expect(kept()).toEqual([]);
});

test("a message that was on its way when the page was loaded anew stays kept after the next one", async () => {
  const drafts = keepDrafts(undefined, undefined);
  const first = { ...NOTHING_WRITTEN, text: "first" };
  // Has to happen before `start`, because what an earlier page left is read when the store is
  // created. During the send [first, second] is kept, afterwards [first] again.
  drafts.keepFollowUps("chat ", [first]);
  const answers: Recording["answers"] = {
    "app/chat/create": () => created,
    "app/chat/send": () => ({ message: message("q", "user", "second"), answering: "a" }),
  };
  const { chats } = start(answers, drafts);
  const chat = chats.unsent.peek();
  chat.text.value = "second";
  await chats.send(chat);
  expect(drafts.followUps().get("chat ")).toEqual([first]);
});

const image = { id: "door", mime: "image/png", width: 3, height: 2, dataBase64: "AAAA" } as const;

/** Stores pictures as the host does. */
function pictureFiles() {
  const files = new Map<string, string>();
  const answers: Recording["answers"] = {
    "app/chat/keep": ({ images, forgotten }) => {
      // Deleting comes first, so a picture named in both lists remains stored.
      for (const file of forgotten) files.delete(file);
      for (const { id, dataBase64 } of images) files.set(`${id}.png`, dataBase64);
      return {};
    },
    "app/chat/attachment": ({ file }) => ({
      dataUrl: files.has(file) ? `data:image/png;base64,${files.get(file)}` : null,
    }),
    "app/chat/create": () => created,
    "app/chat/send": () => ({ message: message("q", "user", ""), answering: "a" }),
  };
  return { files, answers };
}

test("pictures that are not sent outlive the window, and are forgotten once they are sent", async () => {
  const { files, answers } = pictureFiles();
  const drafts = keepDrafts(undefined, undefined);
  start(answers, drafts).chats.unsent.peek().images.value = [image];

  const { chats } = start(answers, drafts);
  const chat = chats.unsent.peek();
  // The pictures come back through requests to the host. Without this wait `send` would find
  // neither text nor images and return at once.
  await expect.poll(() => chat.images.peek()).toEqual([image]);
  await chats.send(chat);
  expect(files.size).toBe(0);
  expect(start(answers, drafts).chats.unsent.peek().images.peek()).toEqual([]);
});

test("a message that the host has not taken when the workbench ends comes back with its pictures", async () => {
  const { files, answers } = pictureFiles();
  const storage = memory();
  // The conversation is never created, so the message stays on its way. Only `storage` and the
  // picture files are shared with the second start.
  const before = start(
    { ...answers, "app/chat/create": () => new Promise(() => {}) },
    keepDrafts(storage, memory()),
  );
  const sent = before.chats.unsent.peek();
  sent.text.value = "what is this?";
  sent.images.value = [image];
  void before.chats.send(sent);
  await expect.poll(() => files.size).toBe(1);

  const chat = start(answers, keepDrafts(storage, memory())).chats.unsent.peek();
  await expect.poll(() => chat.images.peek()).toEqual([image]);
  // `send` had emptied the text field, so this text comes from the messages kept while sending,
  // not from the draft.
  expect(chat.text.peek()).toBe("what is this?");
});

test("a chat's text stays stored when a session begins, also if the page was read again during the last question", async () => {
  let take = () => {};
  const { chats, conversation, layout, sessions } = openWorkbench({
    "app/chat/list": { conversations: [] },
    "app/chat/load": created,
    "app/chat/send": () =>
      new Promise((resolve) => {
        take = () => resolve({ message: message("q", "user", "why"), answering: "a" });
      }),
    "agent/start": { sessionId: "new" },
  });
  const chat = chats.open("c");
  await expect.poll(() => chat.history.peek()).toBe("read");
  chat.text.value = "why";
  const sent = chats.send(chat);
  // The question is still unanswered here; `take` lets the host answer it only after the refresh.
  await sessions.refresh(true);
  take();
  await sent;
  chat.text.value = "half a thought";
  const session = sessions.draft();
  write(session, "Begin");
  await conversation.send(session);
  expect(layout.draftOf("chat c").text).toBe("half a thought");
});

test("a picture that could not be stored at first is stored once the disk has room", async () => {
  // Comes before `start`, so that timers set by the store are fake too.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { files, answers } = pictureFiles();
  const keep = answers["app/chat/keep"] as (params: object) => Record<string, never>;
  let isFull = true;
  const { chats } = start({
    ...answers,
    "app/chat/keep": (params) => {
      if (isFull) throw new Error("The disk is full.");
      return keep(params);
    },
  });
  chats.unsent.peek().images.value = [image];
  await vi.advanceTimersByTimeAsync(5000);
  isFull = false;
  // Nothing changes `images` after the disk has room, so the file can only come from a repeated
  // attempt within these 5000 ms.
  await vi.advanceTimersByTimeAsync(5000);
  expect([...files.keys()]).toEqual(["door.png"]);
});
