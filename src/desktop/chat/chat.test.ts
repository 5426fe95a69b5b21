/*
 * Calls the chat's request handlers without a page, against a practice gateway and a store in a
 * temporary folder. Each test has its own store, gateway and room, and loading the room again on
 * the same store plays a restart. A request returns once its message is stored, while the answer
 * follows as events, so a test waits for the events before it reads the conversation. Replies are
 * scripted on the gateway before the request that should receive them.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { NOOP_ANALYTICS } from "../../host/analytics/events.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { promptsSettled } from "../../host/sessions/transcripts/prompt-index.ts";
import { type ChatConversation, type ChatEvent, UNSENT_IMAGES } from "../../shared/chat/chat.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { AnswerOf, HostMethod, ParamsOf } from "../../shared/protocol/requests.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { chat } from "./chat.ts";
import type { LogLine } from "./conversation-log.ts";
import { Conversations } from "./conversations.ts";

let root: string;
let gateway: Gateway;
let events: ChatEvent[];
let room: ReturnType<typeof chat>;
const shell = createFakeShell();

beforeEach(async () => {
  // The error texts below are compared in English.
  setLanguage("en");
  root = temporaryStore();
  gateway = await startGateway();
  writeFileSync(
    join(root, "settings.json"),
    JSON.stringify({ baseUrl: gateway.baseUrl, apiKey: "practice", language: "en", model: "practice" }),
  );
  open();
});
afterEach(async () => {
  // Ends answers that are still running, since many scripted ones never end by themselves, before
  // the gateway closes.
  room.dispose?.();
  expect(gateway.complaints).toEqual([]);
  await gateway.close();
});

/** Loads the chat again, as after a restart. */
function open(): void {
  // The callback below reads this variable at each event. A room that was not disposed of
  // therefore reports to the new list as well.
  events = [];
  room = chat({
    shell,
    tell: (event) => void (event.kind === "chat" && events.push(event.event)),
    analytics: NOOP_ANALYTICS,
  });
}

type ChatMethod = Extract<HostMethod, `app/chat/${string}`>;
async function ask<M extends ChatMethod>(method: M, params: ParamsOf<M>): Promise<AnswerOf<M>> {
  // Spreading turns missing parameters into an empty object, as for create and list.
  return (await room.requests?.[method]?.({ ...params }, {}, params)) as AnswerOf<M>;
}

/** Begins a conversation that already has a name. */
async function begin(title = "Named"): Promise<string> {
  // With a name of its own, the conversation isn't named after its first answer, which would add a
  // title event. An empty title falls back to the default one, so begin("") gives a conversation
  // that still gets its name.
  const { id } = (await ask("app/chat/create", undefined)).conversation;
  await ask("app/chat/rename", { id, title });
  return id;
}
const send = (
  id: string,
  text: string,
  model = "",
  attachments: ParamsOf<"app/chat/send">["attachments"] = [],
) => ask("app/chat/send", { id, text, model, attachments });
const load = async (id: string) => (await ask("app/chat/load", { id })).conversation as ChatConversation;
const texts = async (id: string) => (await load(id)).messages.map(({ content }) => content);
/**
 * Counts from the last time the room was opened, not from the last call, and the number must match
 * exactly: two deltas, then one more, is told("delta", 3).
 */
const told = (kind: ChatEvent["kind"], times = 1) =>
  vi.waitFor(() => expect(events.filter((event) => event.kind === kind)).toHaveLength(times));

const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=";
const route = "/responses";
const delta = (text: string) => ({ type: "response.output_text.delta", delta: text });
/** An answer that sends this text and then never ends. */
const begun = (text: string) => ({ route, events: [delta(text)], endless: true });
const whole = (text: string) => ({ route, events: [delta(text), { type: "response.completed" }] });

test("a question is kept, answered in pieces, and names the conversation", async () => {
  const id = await begin("");
  const { message } = await send(id, " What is a closure? ");
  expect(message).toMatchObject({ role: "user", content: "What is a closure?" });
  // The name is the last thing to come, after the answer has been stored and reported as done.
  await told("title");
  const pieces = events.flatMap((event) => (event.kind === "delta" ? event.delta : []));
  expect(await texts(id)).toEqual(["What is a closure?", pieces.join("")]);
  expect((await ask("app/chat/list", undefined)).conversations).toMatchObject([
    { id, title: "What is a closure?" },
  ]);
});

test("what a stop leaves stays, and what another question cuts short stands before it", async () => {
  const id = await begin();
  gateway.play(begun("half one"));
  await send(id, "one");
  await told("delta");
  await ask("app/chat/stop", { id });
  gateway.play(begun("half two"));
  await send(id, "two");
  await told("delta", 2);
  expect((await ask("app/chat/load", { id })).answering).toBeDefined();
  gateway.play(whole("three"));
  // The running answer goes into the log in the same append as the new question and ahead of it,
  // which gives the order expected below.
  await send(id, "next");
  // The first comes from the stop, the second from the answer that this question cut short, the
  // third from the answer that finished.
  await told("done", 3);
  expect(await texts(id)).toEqual(["one", "half one", "two", "half two", "next", "three"]);
});

test("an edited or repeated question has one answer, whatever ran before", async () => {
  const id = await begin();
  gateway.play(begun("old"));
  const { message } = await send(id, "first");
  await told("delta");
  gateway.play(begun("older"));
  // Unlike a new question, an edit doesn't store the running answer first: "old" belongs to the
  // question that is being replaced.
  const edited = await ask("app/chat/edit", {
    id,
    messageId: message?.id ?? "",
    text: "second",
    model: "",
    later: [],
  });
  await told("delta", 2);
  gateway.play(whole("new"));
  // This time the running answer is stored, and "new" replaces it when its first text arrives.
  await ask("app/chat/retry", { id, model: "other" });
  await told("done", 3);
  expect(await texts(id)).toEqual(["second", "new"]);
  // The question is repeated with the model that was chosen since.
  expect(JSON.parse(String(gateway.requests.at(-1)?.body)).model).toBe("other");
  expect((await load(id)).model).toBe("other");
  // Repeating keeps the question as it is, with its id; only editing creates a new message.
  expect((await load(id)).messages[0]?.id).toBe(edited.message?.id);

  const answer = (await load(id)).messages[1]?.id ?? "";
  expect(await ask("app/chat/edit", { id, messageId: answer, text: "forged", model: "", later: [] })).toEqual(
    {},
  );
  expect(events.at(-1)).toMatchObject({ kind: "error", error: "Only user messages can be edited." });
});

test("an edit removes no question that was asked in another window", async () => {
  const id = await begin();
  const { message } = await send(id, "first");
  const { message: next } = await send(id, "second");
  const edit = { id, messageId: message?.id ?? "", text: "changed", model: "" };
  // An empty list says that this window knows of no later question. There is one, so the edit is
  // refused and changes nothing.
  expect(await ask("app/chat/edit", { ...edit, later: [] })).toEqual({});
  expect(await texts(id)).toContain("second");
  // Now the later question is named, so the person has seen what the edit removes.
  await ask("app/chat/edit", { ...edit, later: [next?.id ?? ""] });
  expect(await texts(id)).not.toContain("second");
});

test("another answer removes no question that was asked in another window meanwhile", async () => {
  const id = await begin();
  gateway.play(whole("good"));
  await send(id, "question");
  await told("done");
  gateway.play(begun("better"));
  await ask("app/chat/retry", { id, model: "" });
  // The role doubles as the id, so the piece and the whole message below belong to the same
  // answer, "assistant".
  const theirs = (role: "user" | "assistant", content: string): LogLine => ({
    type: "message",
    message: { id: role, role, content, createdAt: 1 },
  });
  const piece: LogLine = { type: "piece", messageId: "assistant", text: "It", at: 1 };
  // A second instance writes to the same log, as another window would, before the new answer has
  // begun. The line that removes "good" therefore comes after their question, and must not take it
  // along.
  new Conversations().append(id, theirs("user", "And theirs?"), piece);
  await told("delta", 2);
  // The whole message takes the place of its piece, "It", and so stands before "better", although
  // it was written later.
  new Conversations().append(id, theirs("assistant", "It too."));
  expect(await texts(id)).toEqual(["question", "And theirs?", "It too.", "better"]);
});

test("an answer stays when the person asks for another one and none comes", async () => {
  const id = await begin();
  gateway.play(whole("good"));
  await send(id, "question");
  await told("done");
  // The request fails before any text has come. The old answer is removed only together with the
  // first text of the new one, so it is still there.
  gateway.play({ route, status: 400, body: "no" });
  await ask("app/chat/retry", { id, model: "" });
  await told("error");
  expect(await texts(id)).toEqual(["question", "good"]);
  gateway.play(begun("better"));
  // The disk is full when the new answer begins.
  vi.spyOn(Conversations.prototype, "append").mockReturnValueOnce(false);
  // Nothing is running and the model stays the same, so this request itself logs nothing. The
  // append that fails is the one for the first piece of the answer.
  await ask("app/chat/retry", { id, model: "" });
  await told("delta", 2);
  // The failed append left the whole text marked as not stored and the old answer as not yet
  // replaced. Disposing writes both: the removal of "good" and all of "better".
  room.dispose?.();
  open();
  expect(await texts(id)).toEqual(["question", "better"]);
});

test("an answer whose connection died while the machine slept ends", async () => {
  const id = await begin();
  gateway.play(begun("half"));
  await send(id, "question");
  await told("delta");
  // Must come before the resume, which sets the timer. Only setTimeout is replaced.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  shell.power("resume");
  // Exactly as long as a connection may stay silent after a sleep. No text has come since the
  // resume, so it is cut.
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
  await told("error");
  expect(events.at(-1)).toMatchObject({ error: expect.stringMatching(/^The connection dropped/) });
  expect(await texts(id)).toEqual(["question", "half"]);
});

test("a crash in mid-answer costs no more than its end", async () => {
  const id = await begin();
  // The clock stands still unless the test moves it, so the test decides which pieces are due for
  // storing, however slow the machine is.
  vi.useFakeTimers({ toFake: ["Date"] });
  try {
    gateway.play({
      route,
      events: [delta("kept, "), delta("kept too, "), delta("lost")],
      waitPiece: 50,
      endless: true,
    });
    await send(id, "question");
    await told("delta");
    // The first piece came 0 ms after the start and was not stored. The second now comes after
    // 1000 ms and is stored along with the first; the third, 0 ms later, has to wait and is lost.
    vi.advanceTimersByTime(1000);
    await told("delta", 3);
  } finally {
    vi.useRealTimers();
  }
  // Not disposed of, since that would store the rest of the answer and nothing would be lost.
  const crashed = room;
  open();
  expect(await texts(id)).toEqual(["question", "kept, kept too, "]);
  gateway.play(whole("again"));
  await ask("app/chat/retry", { id, model: "" });
  await told("done");
  expect(await texts(id)).toEqual(["question", "again"]);
  // The old room still has its endless answer. Deleting the conversation there ends it without
  // writing it to the log.
  await crashed.requests?.["app/chat/delete"]?.({ id }, {}, {});
});

test("a message that can't be kept is said to be so, and not answered", async () => {
  const id = await begin();
  const image = { id: "image-1", mime: "image/png" as const, width: 1, height: 1, dataBase64: PIXEL };
  // A file is where the folder for images should be created.
  const images = join(root, "conversations", `${id}-anexos`);
  // Creating the folder fails now, so the picture can't be stored, and the message isn't stored
  // without it.
  writeFileSync(images, "");
  expect(await send(id, "look", "", [image])).toEqual({});
  expect(events).toMatchObject([{ kind: "error", error: expect.stringMatching(/^Couldn't save the chat/) }]);
  expect(await texts(id)).toEqual([]);
  expect(gateway.requests).toEqual([]);

  rmSync(images);
  // A message may be without text as long as it has a picture.
  expect((await send(id, "", "", [image])).message?.attachments).toMatchObject([{ file: "image-1.png" }]);
  await told("done");
  expect((await texts(id))[1]).toContain("Imagens recebidas: 1.");
  const dataUrl = `data:image/png;base64,${PIXEL}`;
  expect(await ask("app/chat/attachment", { id, file: "image-1.png" })).toEqual({ dataUrl });
  // A name that leads elsewhere is answered like a picture that doesn't exist, although there is a
  // settings.json in the store.
  expect(await ask("app/chat/attachment", { id: "..", file: "settings.json" })).toEqual({ dataUrl: null });
});

test("pictures of a message that is not sent yet are kept until they are forgotten", async () => {
  const image = { id: "image-1", mime: "image/png" as const, width: 1, height: 1, dataBase64: PIXEL };
  // Pictures that wait for their message are read like those of a conversation, with a fixed id in
  // place of the conversation's.
  const read = () => ask("app/chat/attachment", { id: UNSENT_IMAGES, file: "image-1.png" });
  await ask("app/chat/keep", { images: [image], forgotten: [] });
  expect(await read()).toEqual({ dataUrl: `data:image/png;base64,${PIXEL}` });
  // The first name leads out of the folder. It must not keep the second one from being removed.
  await ask("app/chat/keep", { images: [], forgotten: ["../settings.json", "image-1.png"] });
  expect(await read()).toEqual({ dataUrl: null });
});

test("what was said is found, and a deleted conversation is gone with its answer", async () => {
  const id = await begin();
  gateway.play(begun("The capital is Brasília"));
  const { message } = await send(id, "Which town?");
  gateway.play(begun("The capital is Brasília"));
  await ask("app/chat/edit", {
    id,
    messageId: message?.id ?? "",
    text: "Which capital?",
    model: "",
    later: [],
  });
  await told("delta");
  await ask("app/chat/stop", { id });
  const find = async (query: string) => {
    const { results } = await ask("app/chat/search", { query, deep: true });
    return results.map(({ sessionId, role }) => [sessionId, role]);
  };
  // The search ignores accents and case: the answer says "Brasília".
  expect(await find("brasilia")).toEqual([[id, "assistant"]]);
  // The question that was edited away is still in the lines of the log, but no longer part of the
  // conversation.
  expect(await find("which town")).toEqual([]);
  expect(await find("which capital")).toEqual([[id, "user"]]);
  gateway.play(begun("more"));
  await send(id, "and?");
  await told("delta", 2);
  const before = events.length;
  // The index is written in the background. Without this wait, the word could be missing from the
  // file below because it had not been written yet.
  await promptsSettled();
  await ask("app/chat/delete", { id });
  expect(readFileSync(join(root, "prompt-index.json"), "utf8")).not.toContain("capital");
  expect(await find("brasilia")).toEqual([]);
  // The deleted conversation had a running answer. It ends without an event, as there is nothing
  // left to show it in.
  expect(events).toHaveLength(before);
});
