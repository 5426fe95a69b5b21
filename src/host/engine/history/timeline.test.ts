/*
 * Checks what a host tells of a conversation when its timeline is read: the entries, the usage,
 * the modes, and the messages that wait or came back. A `TestEngine` runs a scripted child, and a
 * test either answers `get_messages_page` itself or lets the child's own conversation answer. What
 * must outlast a host is read through a second one from `another()`. The variable `host` is
 * shared, and `afterEach` closes just the one it holds last, so a test that makes several closes
 * the earlier ones itself.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { RpcError } from "../../harness/child/pending-commands.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// The expected texts about omitted parts are the English ones.
setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

const said = (text: string) => ({ role: "user", content: text });

/** Answers with one page after another; an element that is not a page is thrown. */
async function timelineOf(...pages: unknown[]) {
  host = new TestEngine();
  const { id, child } = await host.idle();
  const asked: unknown[] = [];
  // Noting the cursor before the answer is chosen keeps requests that fail in the list too.
  child.answer("get_messages_page", ({ cursor }) => {
    asked.push(cursor);
    const page = pages.shift();
    if (page instanceof Error) throw page;
    return page as JsonRecord;
  });
  return { asked, ...(await host.engine.timeline(id)) };
}

/**
 * Outputs are cut to 20 characters so that megabytes need not be compared. An entry that is no
 * tool and has no text gives `false`.
 */
async function readPages(...pages: unknown[]) {
  const { asked, entries, historyUnavailable } = await timelineOf(...pages);
  const texts = entries.map((entry) =>
    entry.kind === "tool" ? entry.tool.output?.slice(0, 20) : "text" in entry && entry.text,
  );
  return { asked, texts, historyUnavailable };
}

test("pages are read to the last one, and anew when the history changes between them", async () => {
  const stale = new RpcError("changed", "stale_cursor");
  const first = { messages: [said("one")], nextCursor: "a" };
  // The second request fails as stale, so reading starts over without a cursor, and "one" must not
  // appear twice. The page for the second "a" has no `messages` at all, which counts as empty, and
  // the empty cursor after "two" ends the read: five requests in all.
  expect(
    await readPages(first, stale, first, { nextCursor: "b" }, { messages: [said("two")], nextCursor: "" }),
  ).toEqual({
    asked: [undefined, "a", undefined, "a", "b"],
    texts: ["one", "two"],
    historyUnavailable: undefined,
  });
});

// A single stale cursor is recovered from in the test above, while two in a row are enough to give
// up. The page of 201 messages is one longer than those that the long conversations below are
// served in.
test.each<[string, unknown[]]>([
  ["changes again and again", Array(2).fill(new RpcError("changed", "stale_cursor"))],
  ["is busy", [new RpcError("busy", "session_busy")]],
  ["has too long a page", [{ messages: Array(201).fill(said("x")) }]],
  ["never ends", Array(10_000).fill({ nextCursor: "more" })],
])("a history that %s is reported as unavailable", async (_, pages) => {
  expect(await readPages(...pages)).toMatchObject({ texts: [], historyUnavailable: true });
});

test("the session's modes are told also when its history can't be read", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle();
  const modes = { mode: "plan", permissionMode: "always-ask" } as const;
  await host.engine.setModes?.(id, modes);
  // Only the messages fail here. The modes come from the session's registry entry, so they must be
  // in the answer all the same.
  child.answer("get_messages_page", () => {
    throw new RpcError("busy", "session_busy");
  });
  expect(await host.engine.timeline(id)).toMatchObject({ historyUnavailable: true, ...modes });
});

test("in a long history the outputs of old tools give way to what was said", async () => {
  const megabytes = 1024 * 1024;
  const tool = (id: string, size: number) => [
    { role: "assistant", content: [{ type: "toolCall", id, name: "read" }] },
    { role: "toolResult", toolCallId: id, content: [{ type: "text", text: id.repeat(size * megabytes) }] },
  ];
  // The three outputs make 5 + 9 + 5 = 19 MiB. Just the last one stays, while both requests around
  // them are kept whole.
  const messages = [said("one"), ...tool("a", 5), ...tool("b", 9), ...tool("c", 5), said("two")];
  // Exactly 20 characters, as `readPages` cuts the outputs to that length.
  const omitted = "[... older output om";
  const { texts } = await readPages({ messages });
  expect(texts).toEqual(["one", omitted, omitted, "c".repeat(20), "two"]);
});

test("however much was written and said in a long conversation, it can be read", async () => {
  const megabyte = "x".repeat(1024 * 1024);
  // Matches a text of which the first 500 characters are left, followed by the remark. The pattern
  // repeats a single character, so `text` must be one letter.
  const long = (text: string) =>
    expect.stringMatching(new RegExp(`^${text}{500}\\n\\[... older text omitted`));
  const answer = (...content: JsonRecord[]) => ({
    role: "assistant",
    content,
    usage: { input: 10 },
  });
  // Puts the text into the message five times: as the thought, in two arguments and in two seals.
  // With a megabyte each, six such calls come to 30 MiB.
  const write = (id: string, text: string) =>
    answer(
      { type: "thinking", thinking: text, seal: text },
      { type: "toolCall", id, name: "write", arguments: { path: id, text, lines: [text] }, seal: text },
    );
  const read = async (...messages: JsonRecord[]) => {
    // Serves at most 200 messages a page and gives a cursor as long as some are left. With 201
    // messages the first page says "more" and the second, with one message, ends the read.
    const pages = Array.from({ length: Math.ceil(messages.length / 200) }, (_, page) => ({
      messages: messages.slice(page * 200, page * 200 + 200),
      nextCursor: (page + 1) * 200 < messages.length ? "more" : "",
    }));
    const { entries, usage } = await timelineOf(...pages);
    return { usage: usage?.totalTokens, entries };
  };
  // Arguments and thoughts give way before what was said.
  const calls = Array.from({ length: 6 }, (_, index) => write(String(index), megabyte));
  const { entries, usage } = await read(
    said("one"),
    ...calls,
    answer({ type: "text", text: megabyte }),
    said("two"),
  );
  // Seven answers with 10 tokens each, six calls and one text: usage is counted in full although
  // parts of the messages are dropped.
  expect(usage).toBe(70);
  expect(
    entries.flatMap((entry) => ("text" in entry && entry.kind !== "reasoning" ? entry.text : [])),
  ).toEqual(["one", megabyte, "two"]);
  // The first call directly follows the request, so its thought is gone. Its short argument `path`
  // stays as it was, and only the long one is cut.
  expect(entries[1]).toMatchObject({ tool: { args: { path: "0", text: long("x") } } });
  // The next `read` puts a new engine into `host`, after which this one could no longer be closed.
  host.close();

  // Then long answers are cut, but no request: the person may edit it and send it again.
  const megabytes = (letter: string, count: number) => letter.repeat(count * megabyte.length);
  const says = (text: string) => answer({ type: "text", text });
  const request = megabytes("a", 3);
  const talk = [said(request), says(megabytes("b", 4)), says(megabytes("c", 4))];
  // Of 3 + 4 + 4 MiB the request stays whole and the first answer is cut to its beginning. For the
  // last answer the empty object asks no more than that there is an entry.
  expect((await read(...talk)).entries).toMatchObject([{ text: request }, { text: long("b") }, {}]);
  host.close();
  const requests = [said(megabytes("a", 4)), says("one"), said(request), says("two"), said(request)];
  // The requests alone make 4 + 3 + 3 = 10 MiB. As none may be cut, the first one goes as a whole
  // together with its answer, and a single remark stands for both. The others are still turns 1
  // and 2.
  expect((await read(...requests)).entries).toMatchObject([
    { kind: "assistant", text: "[... older text omitted ...]" },
    { turnIndex: 1, text: request },
    { text: "two" },
    { turnIndex: 2, text: request },
  ]);
  host.close();

  // At last the beginning goes; the requests keep their numbers.
  const many = Array.from({ length: 20_000 }, (_, index) => [
    said(`${index} ${"y".repeat(250)}`),
    answer({ type: "text", text: "z".repeat(250) }),
  ]);
  // These are 40,000 messages of some 250 characters, or 200 full pages. No single one is long, so
  // shortening texts would not help.
  const { entries: left } = await read(...many.flat());
  expect(left[0]).toMatchObject({ kind: "assistant", text: "[... older text omitted ...]" });
  // The last request but for its answer. Its number counts from the true beginning, not from the
  // first entry that is left.
  expect(left.at(-2)).toMatchObject({ turnIndex: 19_999, text: expect.stringMatching(/^19999 /) });
  expect(left.length).toBeGreaterThan(10_000);
  host.close();

  // Many records with hardly any text: each of the 1000 turns has a request, 45 empty answers and
  // 45 results, which makes 91,000 messages.
  const years = Array.from({ length: 1000 }, (_, index) => [
    said(`${index}`),
    ...Array.from({ length: 45 }, () => [
      answer(),
      { role: "toolResult", toolCallId: "x".repeat(200) },
    ]).flat(),
  ]);
  const after = await read(...years.flat(), said("now"), says("here"));
  // 45,000 empty answers and the last one, at 10 tokens each. The answers that were dropped from
  // the entries still count.
  expect(after.usage).toBe(450_010);
  expect(after.entries[0]).toMatchObject({ kind: "assistant", text: "[... older text omitted ...]" });
  expect(after.entries.slice(-2)).toMatchObject([{ turnIndex: 1000, text: "now" }, { text: "here" }]);
});

test("what a session used is counted from its history when it was not there to count", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle(["one", "two"]);
  const total = { usage: { totalTokens: 30, inputTokens: 10 } };
  expect(await host.engine.timeline(id)).toMatchObject(total);
  child.kill();
  expect(await host.engine.timeline(id)).toMatchObject(total);
  // Two turns came to 30 tokens, so the third brings 45 only if the new child goes on from the
  // total that the history gave.
  (await host.followUp(id)).say("three");
  expect(host.of("usage").at(-1)?.usage.totalTokens).toBe(45);
});

test("an unchanged history is read from the agent once, and anew after each turn", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle(["one"]);
  const file = transcriptOf(host.registry.getEntry(id)?.raw) ?? "";
  // The file has to exist, because without one the history's stamp is random and nothing read
  // could be used again.
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "one");
  const requests = async () =>
    (await host.engine.timeline(id)).entries.flatMap((item) => (item.kind === "user" ? item.text : []));
  for (let reading = 0; reading < 3; reading++) expect(await requests()).toEqual(["one"]);
  expect(child.sent("get_messages_page").length).toBe(1);
  (await host.followUp(id, { prompt: "two", turnIndex: 1 })).say("done");
  expect(await requests()).toEqual(["one", "two"]);
  // The child's conversation stays the same. The file's size and time are what change the stamp
  // and make the next read ask the agent.
  writeFileSync(file, "one, and what another program wrote");
  await requests();
  // One request for the first three reads, one after the second turn and one after the file was
  // changed from outside.
  expect(child.sent("get_messages_page").length).toBe(3);
});

test("an answer that ended while the history was read is there at the next read", async () => {
  host = new TestEngine();
  const { id, child } = await host.start({ prompt: "one" });
  const file = transcriptOf(host.registry.getEntry(id)?.raw) ?? "";
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "one");
  child.answer("get_messages_page", (_, { conversation }) => {
    // A copy, since `say` adds the answer to the conversation while this request is still being
    // answered. The first read thus gets only "one", although the turn is over when it returns.
    const messages = [...conversation.messages];
    if (messages.length > 1) return { messages };
    writeFileSync(file, "one, done");
    child.say("done");
    return { messages };
  });
  await host.engine.timeline(id);
  // The stamp was noted before the first read, when the file still held "one". It no longer
  // matches, so the incomplete history is not used again.
  expect((await host.engine.timeline(id)).entries).toMatchObject([{ text: "one" }, { text: "done" }]);
});

test("a request that the agent is still to get is in the history too, once", async () => {
  host = new TestEngine();
  const { id } = await host.idle(["one"]);
  const requests = async () =>
    (await host.engine.timeline(id)).entries.flatMap((item) => (item.kind === "user" ? item.text : []));
  await host.engine.start(host.turn({ sessionId: id, prompt: "two" }));
  // The number of prompts is taken before the history is read, which proves that the agent had
  // only the first one then. The second is added from the running turn, whose number, 1, equals
  // the count of requests in the conversation.
  expect([host.harness.last.sent("prompt").length, await requests()]).toEqual([1, ["one", "two"]]);
  await vi.waitFor(() => expect(host.harness.last.sent("prompt").length).toBe(2));
  expect(await requests()).toEqual(["one", "two"]);
});

test("what the agent has said in a message that it still writes is in the history too, once", async () => {
  host = new TestEngine();
  const { id, child } = await host.start({ prompt: "one" });
  const answers = async () =>
    (await host.engine.timeline(id)).entries.flatMap((item) => (item.kind === "assistant" ? item.text : []));
  const end = { type: "text_end", contentIndex: 0, content: "I'll write the file." };
  child.write(
    { type: "message_start", message: { role: "assistant" } },
    { type: "message_update", assistantMessageEvent: end },
  );
  expect(await answers()).toEqual(["I'll write the file."]);
  // Now the conversation itself ends with an answer, so the text of the running message is no
  // longer added to it.
  child.say("I'll write the file.");
  expect(await answers()).toEqual(["I'll write the file."]);
});

test("a message for the running turn is told until the conversation has it, once", async () => {
  host = new TestEngine();
  const { id, child } = await host.start({ prompt: "one" });
  const other = host.another();
  // Gives the requests in the conversation and, apart from them, the waiting messages with their
  // turn numbers.
  const told = async (program = host.engine) => {
    const { entries, waiting = [] } = await program.timeline(id);
    const texts = entries.flatMap((item) => (item.kind === "user" ? item.text : []));
    return [texts, waiting.map(({ text, turnIndex }) => `${turnIndex}: ${text}`)];
  };
  // An agent that takes up a message does two things: it adds it to its conversation and reports
  // its start. Tests need both, or the host and the history disagree.
  const takeUp = (content: string) => {
    child.conversation.messages.push({ role: "user", content });
    child.write({ type: "message_start", message: { role: "user", steering: true, content } });
  };
  // Both are sent with turn 1, as from a page that knows of one request. The second must still be
  // told as turn 2.
  for (const message of ["two", "three"]) await host.engine.steer(id, message, { turnIndex: 1 });
  expect(await told()).toEqual([["one"], ["1: two", "2: three"]]);
  // The other host doesn't run the turn itself and must tell the same messages from what is
  // stored.
  expect(await told(other)).toEqual(await told());
  other.dispose();
  takeUp("two");
  expect(await told()).toEqual([["one", "two"], ["2: three"]]);
  // The copy is made before "three" is taken up, so the read lacks it. It must still be told as
  // waiting, or it would be in neither list.
  child.answer("get_messages_page", (_, { conversation }) => {
    const messages = [...conversation.messages];
    takeUp("three");
    return { messages };
  });
  expect(await told()).toEqual([["one", "two"], ["2: three"]]);
});

test.each(["the agent ends", "the host quits"])(
  "when %s, what the agent was writing stays, also if messages wait for it",
  async (end) => {
    host = new TestEngine();
    const { id, child } = await host.start({ prompt: "one" });
    for (const message of ["two", "three"]) await host.engine.steer(id, message, { turnIndex: 1 });
    const begun = { type: "text_end", contentIndex: 0, content: "I'll write" };
    child.write({ type: "message_update", assistantMessageEvent: begun });
    if (end === "the agent ends") child.kill();
    else await host.engine.dispose();
    const { entries, unsent = [] } = await host.another().timeline(id);
    expect(entries.slice(0, 2)).toMatchObject([{ text: "one" }, { text: "I'll write", cutOff: true }]);
    // A page puts each one before those that came back already.
    const returned = host.of("request-returned").map(({ request }) => request);
    // A message may come back as an event or be told with the conversation. Together the two ways
    // must give each one once and in the order of sending.
    expect([...unsent, ...returned.toReversed()].map(({ text }) => text)).toEqual(["two", "three"]);
  },
);

test("a message that came back when no window was listening is told with the conversation, also by the next host", async () => {
  host = new TestEngine();
  const { id } = await host.start({ prompt: "one" });
  await host.engine.steer(id, "two", { turnIndex: 1 });
  await host.engine.cancel(id);
  const unsent = [{ text: "two", turnIndex: 1 }];
  // Reading doesn't use the message up: the same list is expected again from the next host.
  expect(await host.engine.timeline(id)).toMatchObject({ unsent });
  await host.engine.dispose();
  expect(await host.another().timeline(id)).toMatchObject({ unsent });
});

test("a message that came back unheard is told before the next one is written, also while the agent works by itself", async () => {
  host = new TestEngine();
  const { id } = await host.start({ prompt: "one" });
  await host.engine.steer(id, "two", { turnIndex: 1 });
  await host.engine.cancel(id);
  await host.followUp(id, { prompt: "scheduled", scheduledRunId: "run" });
  // Lists must match in length here, so "two" is the only one that came back and the scheduled
  // prompt is not among them.
  expect(await host.engine.timeline(id)).toMatchObject({ unsent: [{ text: "two" }] });
});

test("a scheduled run leaves the modes that the person has chosen for the conversation", async () => {
  host = new TestEngine();
  const { id, child } = await host.start({ mode: "plan", permissionMode: "always-ask" });
  child.end();
  // The run works with looser modes of its own, which must not replace the ones stored for the
  // conversation.
  (await host.followUp(id, { mode: "build", permissionMode: "auto", scheduledRunId: "run" })).end();
  expect(await host.engine.timeline(id)).toMatchObject({ mode: "plan", permissionMode: "always-ask" });
});

// The first value is what the scheduled run was given, the second what is left for the person:
// "bypass" is dropped, while the stricter "always-ask" stays.
test.each([
  ["bypass", undefined],
  ["always-ask", "always-ask"],
] as const)(
  "who goes on with a scheduled conversation is asked at least as usual (%s)",
  async (given, left) => {
    host = new TestEngine();
    const { id, child } = await host.start({ permissionMode: given, scheduledRunId: "run" });
    child.end();
    expect((await host.engine.timeline(id)).permissionMode).toBe(left);
  },
);

test("a subagent that works tells its whole conversation once, however often it is looked at", async () => {
  const run = { runId: "run", parentSessionId: "parent", parentTurnId: "turn" };
  const policy = { ...run, tools: ["read"], systemPrompt: "Read.", maxTurns: 20 };
  host = new TestEngine();
  const { id, child } = await host.start({ prompt: "one", subagentChild: policy });
  const looked = async () => {
    const { entries } = await host.engine.timeline(id);
    return entries.map((entry) => {
      if (entry.kind === "tool") return `${entry.tool.callId}: ${entry.tool.output}`;
      return "text" in entry ? entry.text : entry.kind;
    });
  };
  // The turn goes on after such a message, because `ends` is false and the agent waits for its
  // tools.
  const calls = (...ids: string[]) => ({
    content: ids.map((call) => ({ type: "toolCall", id: call, name: "read", arguments: {} })),
    ...{ stopReason: "toolUse", ends: false },
  });
  // Reports the end of a tool and returns its result without storing it, so that a test can choose
  // when the conversation gets it.
  const ended = (toolCallId: string) => {
    const result = { content: [{ type: "text", text: "read" }] };
    child.write({ type: "tool_execution_end", toolCallId, toolName: "read", result });
    return { role: "toolResult", toolCallId, ...result };
  };
  child.say("first", calls("a", "b"));
  // This agent stores the results of a message together.
  const results = [ended("a")];
  // The result of "a" is known from its event alone, as the conversation doesn't have it yet. "b"
  // has no output, which the template writes as "undefined".
  expect(await looked()).toEqual(["one", "first", "a: read", "b: undefined"]);
  child.conversation.messages.push(...results, ended("b"));
  child.say("second", calls("c"));
  const second = ["one", "first", "a: read", "b: read", "second", "c: undefined"];
  expect(await looked()).toEqual(second);
  // Both looks together cost one request, so the second one was answered from the events that were
  // followed since the first.
  expect(child.sent("get_messages_page")).toHaveLength(1);

  child.conversation.messages.push(ended("c"), { role: "user", content: "two" });
  child.write({ type: "message_start", message: { role: "user", steering: true, content: "two" } });
  child.say("third", { ends: false });
  const whole = [...second.slice(0, -1), "c: read", "two", "third"];
  expect(await looked()).toEqual(whole);
  child.end();
  // With the turn over, the conversation is no longer followed but read as a whole, and both ways
  // must give the same entries.
  expect(await looked()).toEqual(whole);
});

test("what was told beside the conversation is told again by the next host, in its place", async () => {
  host = new TestEngine();
  const { id, child } = await host.start({ prompt: "one" });
  const args = { command: "rm x" };
  const call = { type: "toolCall", id: "c", name: "bash", arguments: args };
  child.say("first", { stopReason: "toolUse", content: [call], ends: false });
  child.write(
    { type: "extension_error", error: "broken" },
    { type: "tool_execution_start", toolCallId: "c", toolName: "bash", args },
    {
      type: "extension_ui_request",
      id: "p",
      method: "confirm",
      title: "Allow tool bash?",
      message: "Command: rm x",
    },
  );
  // The reply names the card "p", so the host must have received the question first.
  await vi.waitFor(() => expect(host.types()).toContain("permission-asked"));
  await host.engine.replyPermission(id, "p", "reject");
  await new Promise((resolve) => setTimeout(resolve, 5));
  child.say("second", { stopReason: "length" });
  await host.engine.compact(id);
  (await host.followUp(id, { prompt: "two", turnIndex: 1 })).say("third", { ends: false });
  await host.engine.cancel(id);
  (await host.followUp(id, { prompt: "three", turnIndex: 2 })).kill("gone");
  await host.engine.dispose();

  const { entries } = await host.another().timeline(id);
  // Reduces each entry to one word or text. Notes give their type, and a synthetic entry stands
  // for the answer that ended with the reason "length".
  const told = entries.map((entry) => {
    if (entry.kind === "note") return entry.note.type;
    if (entry.kind === "tool") return entry.tool.refused ? "refused" : "ran";
    return "synthetic" in entry ? "cut short" : entry.text;
  });
  // The error is told after the refused tool, although the tool started later: its call was
  // already part of "first". The three rows are the three turns, each with the way it ended.
  expect(told).toEqual([
    ...["one", "first", "refused", "error", "second", "cut short", "compacted"],
    ...["two", "third", "cancelled"],
    ...["three", "failed"],
  ]);
  expect(entries[0]).toMatchObject({ startedAt: expect.any(Number), endedAt: expect.any(Number) });
});
