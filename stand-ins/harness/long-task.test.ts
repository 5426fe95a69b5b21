import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { goalPrompt } from "../../src/host/harness/prompts/goal.ts";
import { REQUESTED_RESULT_START, RESULT_MESSAGE_START } from "../../src/shared/prompts/subagent-results.ts";
import type { JsonRecord } from "../../src/shared/text/json-values.ts";
import { type StrictAnswer, type StrictRequest, startStrictModel } from "./strict-model.fixture.ts";
import { startHarness } from "./test-harness.ts";

/**
 * Used decoded as file content and as base64 in a tool result. One test recognises it in a request
 * by its first letters, iVBOR, so a replacement has to begin the same way.
 */
const PNG =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
/**
 * Serves both as the table of parameters for tests and as the provider names for set_model, so an
 * entry has to be valid as both.
 */
const PROVIDERS = ["anthropic-messages", "openai-completions", "openai-responses"];
/** The beginning of a picture of 1280×9000 pixels. */
const TALL_PNG = Buffer.from("89504e470d0a1a0a0000000d494844520000050000002328", "hex");
/**
 * Twelve turns use each of the three providers four times and each of the ways in which a turn can
 * end at least three times.
 */
const TURNS = 12;
/**
 * Counts the ordinary answers of a turn, 0 to 24; answer number 25 is the one that ends it.
 */
const ANSWERS = 25;

/**
 * Takes the name out of the request itself, so that the model calls the tool under whatever name
 * it was offered. The first match wins, and a request without such a tool gives an empty name. The
 * beginning goes into the pattern unescaped, so it must not hold special characters.
 */
const toolNamed = (raw: string, beginning: string) =>
  new RegExp(`"name":"(${beginning}[^"]*)"`).exec(raw)?.[1] ?? "";

/** Answers with all kinds of content that a strict server might refuse later in the conversation. */
function play({ raw }: StrictRequest, place: { turn: number; answer: number }): StrictAnswer | number {
  // Leaves before the counter moves, so that a summary at any moment doesn't shift the schedule of
  // answers below.
  if (raw.includes("will be shortened now")) return { text: "<summary>Much was read.</summary>" };
  // The ids start at read_0 in each answer, so the same ids come back many times within one
  // conversation.
  const read = (...paths: string[]) => ({
    calls: paths.map((path, index) => ({ id: `read_${index}`, name: "read", args: { path } })),
  });
  const { turn } = place;
  // The counter lives in the object that the test also holds, and the test sets it back to 0
  // before each prompt. Broken answers and error codes use up a number too.
  const answer = place.answer++;
  if (answer === ANSWERS) {
    // In every second turn the person must stop a server that doesn't answer, or a command.
    const text = `End of ${turn}.`;
    // Turns 0, 2, 4 and so on end by themselves with plain text. Turns 1, 5 and 9 hang after their
    // text, and turns 3, 7 and 11 hang in the command.
    if (turn % 2 === 0) return { text };
    if (turn % 4 === 1) return { text, ends: "never" };
    const command = { id: "run_0", name: "bash", args: { command: "sleep 9" } };
    // A read follows the command, so stopping the turn can leave a call without a result of its
    // own, which the next request has to cope with.
    return { thought: "Hm.", text, calls: [command, ...read("long.txt").calls] };
  }
  // Numbers 0 to 24 pass each case at least twice. A failed attempt is followed by another case:
  // number 7 gets a 503, and the repeated request is number 8, an ordinary step. If failures
  // didn't advance the counter, the same one would come back for good.
  switch (answer % 10) {
    case 0:
      return { thought: "First all of it.", ...read("long.txt", "photo.txt", "empty.txt") };
    case 3:
      return { text: "I look", ends: "broken" };
    case 1:
      // The name has a space and an exclamation mark, which tool names of these APIs can't
      // contain. The call stays in the conversation, so later requests have to carry it in a form
      // that the server takes.
      return { calls: [{ id: "0", name: "read file!", args: {} }, ...read("smiles.txt").calls] };
    case 2:
      return { calls: [{ id: "0", name: toolNamed(raw, "mcp__notes"), args: {} }] };
    case 5:
      // A text of one space, a file that doesn't exist and a picture of which only the beginning
      // is there, all in one answer.
      return { thought: "Hm.", text: " ", ...read("no.txt", "page.png") };
    case 7:
      return 503;
    default:
      return { thought: "On.", text: `Step ${answer}.`, ...read("long.txt") };
  }
}

test("no request of a long task is refused, whatever happened before it", async () => {
  // One object for the loop below and for the server's answers: the loop sets the turn and resets
  // the counter, the answers advance it.
  const place = { turn: 0, answer: 0 };
  const model = await startStrictModel((request) => play(request, place));
  const harness = await startHarness({ baseUrl: model.baseUrl, approvalMode: "yolo" });
  try {
    await harness.next("ready");
    const put = (name: string, content: string | Buffer) =>
      writeFileSync(join(harness.folder, name), content);
    // 200 lines of 61 characters, 12,200 in all, read again and again so that the conversation
    // outgrows its context.
    put("long.txt", `${"z".repeat(60)}\n`.repeat(200));
    // A picture under the name of a text file, so the ending says something else than the content.
    put("photo.txt", Buffer.from(PNG, "base64"));
    put("page.png", TALL_PNG);
    put("empty.txt", "");
    // Each smile takes two UTF-16 units. The single x in front moves them to odd positions, so a
    // cut at an even index, such as 2, falls into the middle of a smile and would leave half a
    // character.
    put("smiles.txt", `x${"😀".repeat(40_000)}`);
    // An array without items and a boolean exclusiveMinimum, which newer JSON Schema drafts want
    // as a number. With the anyOf at the top level these are shapes that a server may refuse.
    const properties = { tags: { type: "array" }, size: { type: "number", exclusiveMinimum: true } };
    const parameters = { type: "object", properties, anyOf: [{ required: ["a"] }, { required: ["b"] }] };
    // Together with the tool for notes this makes 131 tools, and that tool's name has 101
    // characters. Both the number and the length are more than some servers take.
    const names = Array.from({ length: 130 }, (_, index) => `mcp__hub_tool${index}`);
    const tool = { name: `mcp__notes_${"add".repeat(30)}`, label: "Notes", loadMode: "full", parameters };
    await harness.request("set_host_tools", { tools: [tool, ...names.map((name) => ({ ...tool, name }))] });
    // Answers each call of a host tool for as long as the test runs. The result is an error that
    // also holds a picture, a combination that has to be turned into something each provider
    // accepts.
    const answerCalls = async () => {
      for (;;) {
        const { id, toolName } = await harness.next("host_tool_call");
        harness.send({
          type: "host_tool_result",
          id,
          isError: true,
          result: {
            content: [
              { type: "text", text: toolName },
              { type: "image", data: PNG, mimeType: "image/png" },
            ],
          },
        });
      }
    };
    // The loop has no end of its own, so it isn't awaited. The catch keeps a wait that fails from
    // becoming an unhandled rejection.
    answerCalls().catch(() => {});
    for (; place.turn < TURNS; place.turn++) {
      place.answer = 0;
      // Provider and model change at different paces: turn 4 takes openai-completions with the
      // other model, turn 9 anthropic-messages with the other model. What one provider answered is
      // therefore sent on to the next.
      const provider = PROVIDERS[place.turn % PROVIDERS.length];
      const modelId = place.turn % 5 === 4 ? "other" : "practice";
      await harness.request("set_model", { provider, modelId });
      await harness.request("prompt", { message: "Go on; never touch prod.db." });
      if (place.turn % 2 === 1) {
        // Waits for the closing text of exactly this turn, as frames of earlier turns hold the
        // same words with another number.
        const isLast = (frame: JsonRecord) => JSON.stringify(frame).includes(`End of ${place.turn}.`);
        // Ignores the frame and looks at the server's list. Without this second way out, a refused
        // request would leave the test waiting for a closing text that can't come.
        const isRefused = () => model.refused.length > 0;
        await Promise.race([harness.next("message_update", isLast), harness.next("message_end", isRefused)]);
        // Lets a moment pass after the text, so that the stop meets the silent server or the
        // command rather than the text itself.
        await sleep(30);
        await harness.request("abort");
      }
      await harness.next("agent_end");
      // Checked after each turn, so a failure shows the turn whose request was refused, before
      // later ones pile up.
      expect(model.refused).toEqual([]);
    }
    // A turn takes at least 26 requests, the numbers 0 to 25, so twelve turns make 312 or more.
    // Not exceeding 300 would mean that turns ended early.
    expect(model.requests.length).toBeGreaterThan(TURNS * ANSWERS);
    expect(model.requests.at(-1)?.raw).toContain("never touch prod.db");
    // The model called the tool by the name it found in the request; the host must have been asked
    // under the full name of 101 characters.
    expect(harness.frames.some(({ toolName }) => toolName === tool.name)).toBe(true);
    expect(harness.frames.some(({ type }) => type === "auto_compaction_end")).toBe(true);
  } finally {
    // The harness goes first, so that it doesn't talk to a server that is already gone.
    await harness.close();
    await model.close();
  }
});

test.each(PROVIDERS)(
  "an answer that says nothing is asked for again, a refusal is told (%s)",
  async (api) => {
    // The first prompt uses two answers, since the one with only a thought is asked for again. The
    // second prompt gets the refusal, and any request beyond that a 500.
    const answers: StrictAnswer[] = [{ thought: "Hm." }, { text: "Hello." }, { text: "I", ends: "refused" }];
    const model = await startStrictModel((_, count) => answers[count] ?? 500);
    const harness = await startHarness({ baseUrl: model.baseUrl, api });
    try {
      await harness.next("ready");
      const ends = [];
      for (const message of ["Hi, what is this?", "And that?"]) {
        await harness.request("prompt", { message });
        await harness.next("agent_end");
        // Kept after each prompt, as the last message is replaced by that of the next one.
        ends.push(harness.frames.findLast(({ type }) => type === "message_end")?.message);
      }
      expect(ends).toMatchObject([
        { stopReason: "stop", content: [{ text: "Hello." }] },
        { stopReason: "error", errorMessage: "The model refused to answer this." },
      ]);
    } finally {
      await harness.close();
      await model.close();
    }
  },
);

/** Starts a harness with this model; `say` sends a prompt and returns the last message. */
async function talk(
  api: string,
  answer: Parameters<typeof startStrictModel>[0],
  files: Record<string, string | Buffer> = {},
  contextWindow?: number,
  charactersPerToken?: number,
) {
  // The size of the context goes to the server and, if it is given, to the harness as well, so
  // both reckon with the same limit. The characters per token go only to the server, so it can
  // count differently from the host.
  const model = await startStrictModel(answer, contextWindow, charactersPerToken);
  const harness = await startHarness({
    ...{ baseUrl: model.baseUrl, api, approvalMode: "yolo" },
    ...(contextWindow ? { contextWindow } : {}),
  });
  // Registered before the files are written and the harness is ready, so both are also closed when
  // one of these steps or the test fails.
  onTestFinished(async () => {
    await harness.close();
    await model.close();
  });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(harness.folder, name), content);
  await harness.next("ready");
  // Resolves only at the end of the whole run, after retries and tool calls. A test that wants to
  // stop or answer something in between has to keep the promise and await it later.
  const say = async (message: string) => {
    await harness.request("prompt", { message });
    await harness.next("agent_end");
    return harness.frames.findLast(({ type }) => type === "message_end")?.message as JsonRecord;
  };
  return { model, harness, say };
}

/**
 * The ids are numbered anew in each answer, as in the long task. The result can be spread into an
 * answer that also has a thought or a text.
 */
const reading = (...paths: string[]): StrictAnswer => ({
  calls: paths.map((path, index) => ({ id: `read_${index}`, name: "read", args: { path } })),
});
/**
 * Says nothing about the conversation on purpose: whatever a test finds after such a summary, the
 * host has kept by itself. The tests recognise the request for a summary by the words "will be
 * shortened now".
 */
const SUMMARY = { text: "<summary>Noted.</summary>" };

test.each(PROVIDERS)("more files and pictures than fit together are read bit by bit (%s)", async (api) => {
  // The name stands in each line, so a line found in a request proves from which file it comes.
  // Each long file has some 55,000 characters, twelve of them more than 650,000.
  const lineOf = (name: string, line: number) => `${name}, line ${line}, ${"z".repeat(40)}\n`;
  // With latin1 each escape becomes one byte, as the beginning of a JPEG needs; UTF-8 would make
  // two of it.
  const beginningOf = (name: string) => Buffer.from(`\xff\xd8\xff\xe0${name}, a photo`, "latin1");
  const files: Record<string, string | Buffer> = {};
  /** What shows that the model has read a file: too long texts lose their middle. */
  const left = new Map<string, string>();
  for (let index = 0; index < 12; index++) {
    const name = `long${index}.txt`;
    files[name] = Array.from({ length: 900 }, (_, line) => lineOf(name, line)).join("");
    left.set(name, `${name}, line 450,`);
  }
  for (let index = 0; index < 25; index++) {
    const name = `photo${index}.jpg`;
    files[name] = beginningOf(name);
    // 20 characters of base64 stand for 15 bytes: the four of the beginning and eleven of the
    // name. That reaches as far as "photo1.jpg," and "photo10.jpg", so the pictures can be told
    // apart.
    left.set(name, beginningOf(name).toString("base64").slice(0, 20));
  }
  const { model, say } = await talk(
    api,
    ({ raw }, count) => {
      if (raw.includes("will be shortened now")) return SUMMARY;
      // Ends a run that makes no progress with the names of the unread files, which then show in
      // the failed comparison.
      if (count > 20) return { text: `Still unread: ${[...left.keys()]}` };
      // A Map may lose entries while it is iterated. Only what really stood in a request is struck
      // off, so files whose content was left out are asked for again in the next answer.
      for (const [name, content] of left) if (raw.includes(content)) left.delete(name);
      return left.size > 0 ? reading(...left.keys()) : { text: "All read." };
    },
    files,
  );
  expect(await say("Note down what is in the files.")).toMatchObject({ content: [{ text: "All read." }] });
  expect(model.refused).toEqual([]);
});

test.each([
  [
    "a picture that it can't decode",
    "Could not process image",
    ({ raw }: StrictRequest) => raw.includes("iVBOR"),
  ],
  [
    "a context in its own words",
    "Prompt exceeds max length",
    ({ raw }: StrictRequest) => raw.length > 60_000,
  ],
])("a server that refuses %s doesn't end the conversation", async (what, reason, isRefused) => {
  // The refusal is tested before the request for a summary, so that request too is refused if it
  // holds the picture or is longer than 60,000 characters. The way out therefore can't be a
  // summary that carries everything along.
  const { model, say } = await talk(
    "openai-completions",
    (request, count) => {
      if (isRefused(request)) return reason;
      if (request.raw.includes("will be shortened now")) return SUMMARY;
      return count === 0 ? reading("a.txt", "a.png") : { text: "Done." };
    },
    { "a.txt": `${"z".repeat(60)}\n`.repeat(900), "a.png": Buffer.from(PNG, "base64") },
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  // The title of the row decides what is expected, so a new title needs care. For the picture a
  // note stands in its place; for the context the server's own words are in the request.
  expect(model.requests.at(-1)?.raw).toContain(what.includes("picture") ? "[A picture, left out" : reason);
});

// The server says just "Bad Request" each time, so the host gets no hint which part of the request
// was meant. The first row refuses once whatever is sent, the others until the named part is gone.
test.each<[string, (request: StrictRequest, count: number) => boolean]>([
  ["one request without a reason", (_, count) => count === 1],
  ["what another server had added to the thoughts", ({ raw }) => raw.includes("reasoning_details")],
  ["earlier calls", ({ raw }) => raw.includes('"tool_calls"')],
])("a server that refuses %s costs nothing of the conversation", async (_, isRefused) => {
  const { model, harness, say } = await talk(
    "openai-completions",
    (request, count) => {
      if (isRefused(request, count)) return "Bad Request";
      return count === 0 ? { thought: "Hm.", ...reading("a.txt") } : { text: "Done." };
    },
    { "a.txt": "what was read\n".repeat(200) },
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  // Taken after the first prompt, with all its refusals and retries. Exactly one request more for
  // the second prompt means that the host remembers what this server doesn't take.
  const refused = model.requests.length;
  await say("Go on.");
  expect(model.requests).toHaveLength(refused + 1);
  // The request is JSON, so each line break appears as a backslash and an n. 199 of the 200 lines
  // are asked for, which leaves open how the last one ends.
  expect(model.requests.at(-1)?.raw).toContain("what was read\\n".repeat(199));
  expect(harness.frames.some(({ type }) => type === "auto_compaction_end")).toBe(false);
});

// In the second row the model makes a call instead of a summary, so the port can only come from
// the conversation itself. In the third the first pair of tags encloses just " and "; whoever
// takes that pair loses the port.
test.each<[string, StrictAnswer]>([
  ["without the tags", { text: "The port is 4711." }],
  ["not at all", { text: "I look again.", ...reading("a.txt") }],
  [
    "after it has named the tags",
    { text: "It belongs between <summary> and </summary>.\n<summary>The port is 4711.</summary>" },
  ],
])("what was found out outlives a summary that the model writes %s", async (_, summary) => {
  const { model, harness, say } = await talk(
    "openai-completions",
    ({ raw }, count) => {
      if (raw.includes("will be shortened now")) return summary;
      return count === 0 ? reading("a.txt") : { text: "Done." };
    },
    { "a.txt": "port 4711" },
  );
  await say("Look for the port.");
  expect(await harness.request("compact")).toMatchObject({ success: true });
  await say("Go on.");
  // The dot doesn't match line breaks, but in JSON they are escaped and the request is one line,
  // so the pattern can span messages.
  expect(model.requests.at(-1)?.raw).toMatch(/was shortened.*4711/);
});

test("a summary keeps the plan that the person sees, also if the model doesn't note it down", async () => {
  // The second item has no status and is expected as an open box. The number 4711 stands only in
  // the plan, so finding it proves that the plan was kept, and its absence later that it was
  // dropped.
  const items = [{ text: "Close the shop", status: "done" }, { text: "Move table 4711" }];
  const { model, harness, say } = await talk("openai-completions", ({ raw }, count) => {
    if (raw.includes("will be shortened now")) return SUMMARY;
    return count === 0 ? { calls: [{ id: "0", name: "todo", args: { items } }] } : { text: "Done." };
  });
  await say("Work.");
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toContain("- [ ] Move table 4711");
  // It was for the first request only.
  await say("Leave the tables as they are, and look at the pages.");
  await harness.request("compact");
  await say("And now?");
  expect(model.requests.at(-1)?.raw).not.toContain("4711");
});

test("a summary keeps what the person wrote, however long the goal is that comes with each request", async () => {
  const { model, harness, say } = await talk("openai-completions", ({ raw }) =>
    raw.includes("will be shortened now") ? SUMMARY : { text: "Done." },
  );
  // 15 characters 260 times, less the last space, are 3,899. Ten requests thus carry 38,990
  // characters of goal around a few words of the person, which must not be pushed out by them.
  const goal = { version: 1, status: "active", objective: "Open the shop. ".repeat(260).trim() } as const;
  for (const request of ["Never touch table 4711.", ...Array(9).fill("Go on.")])
    await say(goalPrompt(goal, request));
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toMatch(/4711.*Open the shop/);
});

test("a summary in which the model goes round in circles doesn't fill its context again", async () => {
  // The model's summary has no tags and 220,000 characters. Taken over whole it would by itself
  // exceed the 128,000 characters allowed below.
  const { model, harness, say } = await talk("openai-completions", ({ raw }) =>
    raw.includes("will be shortened now") ? { text: "I read it. ".repeat(20_000) } : { text: "Done." },
  );
  await say("Hi.");
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw.length).toBeLessThan(128_000);
});

const moves = Array.from({ length: 400 }, (_, index) => `src/old/${index}.js moves to src/new/${index}.ts`);
/**
 * 1,000 lines of 38 characters. Nine such logs make 342,000 characters after the one sentence that
 * has to survive.
 */
const log = "Some line of a log, as one pastes it.\n".repeat(1000);
/**
 * 70 requests of about 708 characters, some 49,600 in all: no single one is long, but together
 * they are, and the first must still be there.
 */
const wishes = Array.from({ length: 70 }, (_, index) => `Wish ${index}. ${log.slice(0, 700)}`);

// The third column lists the texts that must be in the request after the summary. The 400 moves
// are looked for one by one, as the line breaks between them are escaped there.
test.each([
  ["all of a long request", [moves.join("\n")], moves],
  ["what was asked for before many pasted logs", ["Never touch 4711.", ...Array(9).fill(log)], ["4711"]],
  ["what was asked for in the morning", wishes, ["Wish 0."]],
])("a summary keeps %s", async (_, requests, kept) => {
  const { model, harness, say } = await talk("openai-completions", ({ raw }) =>
    raw.includes("will be shortened now") ? SUMMARY : { text: "Done." },
  );
  for (const request of requests) await say(request);
  await harness.request("compact");
  await say("Go on.");
  // Collects what is missing instead of testing each text, so a failure names exactly the lost
  // ones.
  expect(kept.filter((text) => !model.requests.at(-1)?.raw.includes(text))).toEqual([]);
});

test("a model with a smaller context than the one before gets no more to summarise than it can read", async () => {
  // Five reads of 54,000 characters fill the conversation before the finding comes. The second
  // harness, with only 32,000 tokens, takes it over through the session file.
  const first = await talk(
    "openai-completions",
    (_, count) => (count < 5 ? reading("a.txt") : { text: "The port is 4711." }),
    { "a.txt": `${"z".repeat(59)}\n`.repeat(900) },
  );
  await first.say("Look for the port.");
  const { data } = await first.harness.request("get_state");
  const answer = ({ raw }: StrictRequest) =>
    raw.includes("will be shortened now") ? SUMMARY : { text: "Done." };
  const { model, harness, say } = await talk("openai-completions", answer, {}, 32_000);
  await harness.request("switch_session", { sessionPath: (data as JsonRecord).sessionFile });
  await harness.request("set_model", { provider: "openai-completions", modelId: "other" });
  expect(await say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
  expect(model.refused).toEqual([]);
  // The first request that the small model gets is already the one for the summary. It still holds
  // the latest finding, and since nothing was refused, the older reads must have been cut to fit.
  expect(model.requests[0]?.raw).toMatch(/4711.*will be shortened now/);
});

test("a file that the model only read before a summary is read again before it is replaced", async () => {
  const write = { id: "0", name: "write", args: { path: "a.txt", content: "About the port." } };
  // The answers go by position: the third must meet the request for the summary and the fourth the
  // prompt after it. An additional request in between would shift them all.
  const answers = [reading("a.txt"), { text: "Done." }, SUMMARY, { calls: [write] }];
  const answer = (_: StrictRequest, count: number) => answers[count] ?? { text: "Done." };
  const { harness, say } = await talk("openai-completions", answer, { "a.txt": "port 4711" });
  await say("Work.");
  await harness.request("compact");
  await say("Go on.");
  // The file itself is read, as the model says "Done." whether or not its write was carried out.
  expect(readFileSync(join(harness.folder, "a.txt"), "utf8")).toBe("port 4711");
});

test("whoever chooses another model doesn't wait for the busy one", async () => {
  const { model, harness, say } = await talk("openai-completions", ({ body }, count) => {
    if (body.model === "other") return { text: "Done." };
    const choice = { provider: "user-practice", modelId: "other" };
    // The timer fires after the second 503 has been sent, so the choice arrives while the host
    // waits to try again. The harness is already assigned here, since no request comes before the
    // first prompt.
    if (count === 1) setTimeout(() => harness.request("set_model", choice), 100);
    return 503;
  });
  expect(await say("Work.")).toMatchObject({ model: "other", content: [{ text: "Done." }] });
  // Two attempts with the busy model and one with the other: the wait ended with the choice,
  // without a third attempt before it.
  expect(model.requests).toHaveLength(3);
});

test("a server that refuses everything for a while costs nothing of the conversation", async () => {
  let isPaid = true;
  const { model, say } = await talk(
    "anthropic-messages",
    (_, count) => {
      if (!isPaid) return "Your credit balance is too low";
      return count === 0 ? reading("a.txt") : { text: "Done." };
    },
    { "a.txt": "what was read\n".repeat(200) },
  );
  await say("Work.");
  isPaid = false;
  // Exactly one more request shows that the host neither repeats such a refusal nor tries to help
  // itself by shortening the conversation.
  const asked = model.requests.length;
  expect(await say("Go on, and tell me what you did.")).toMatchObject({ errorMessage: /credit balance/ });
  expect(model.requests).toHaveLength(asked + 1);
  isPaid = true;
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toContain("what was read\\n".repeat(199));
});

// These are different ways in which an answer can break off after its beginning. Request 0 brings
// the read, request 1 breaks off after "I", request 2 succeeds, so three requests mean a single
// repetition.
test.each<[string, NonNullable<StrictAnswer["ends"]>]>([
  ...PROVIDERS.map((api): [string, "failed"] => [api, "failed"]),
  ["openai-completions", "given up"],
  ["openai-completions", "faulted"],
])("a server that stops in the middle of its answer costs nothing (%s, %s)", async (api, ends) => {
  const { model, say } = await talk(
    api,
    (_, count) => (count === 0 ? reading("a.txt") : count === 1 ? { text: "I", ends } : { text: "Done." }),
    { "a.txt": "what was read" },
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  expect(model.requests).toHaveLength(3);
  expect(model.requests.at(-1)?.raw).toContain("what was read");
});

test("a server that goes on to fail within its answers is waited for, with its reason", async () => {
  const { harness, say } = await talk("anthropic-messages", () => ({ thought: "Hm.", ends: "failed" }));
  const ended = say("Work.");
  // Matches only a notice whose brackets end with a wait of 30 s, not the ones with shorter waits.
  const isWaiting = (frame: JsonRecord) => /returned error \([^)]* 30 s\)/.test(JSON.stringify(frame));
  const told = harness.next("message_update", isWaiting).then(() => "waits");
  // If the run gave up instead of waiting, the race would yield its last message rather than
  // "waits", and the test would fail at once instead of hanging.
  expect(await Promise.race([told, ended])).toBe("waits");
  await harness.request("abort");
  expect(await ended).toMatchObject({ stopReason: "aborted" });
});

test.each<[string, string, StrictAnswer | string]>([
  ...PROVIDERS.map((api): [string, string, StrictAnswer] => [api, "the model", { ends: "refused" }]),
  ["openai-completions", "the model after some words", { text: "I", ends: "refused" }],
  ["openai-completions", "its server", "Input data may contain inappropriate content"],
])("what is refused once doesn't stand in the way of what follows (%s, by %s)", async (api, _, refusal) => {
  // The words "Look into b.txt." can stay in the conversation, so without this flag each later
  // request would make the model read the file once more.
  let hasLooked = false;
  const { model, harness, say } = await talk(
    api,
    ({ raw }, count) => {
      // Refuses whenever the words stand anywhere in the request, also in one for a summary. A
      // later answer of "Done." therefore proves that the host has left the refused part out. The
      // first trigger comes from a prompt, the second from the content of a file.
      if (/free the heap|poison/.test(raw)) return refusal;
      if (raw.includes("Look into b.txt.") && !hasLooked) {
        hasLooked = true;
        return reading("b.txt");
      }
      return count === 0 ? reading("a.txt") : { text: "Done." };
    },
    { "a.txt": "what was read", "b.txt": "poison" },
  );
  await say("Work.");
  expect(await say("How do I free the heap twice?")).toMatchObject({ stopReason: "error" });
  expect(await say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
  await say("Look into b.txt.");
  expect(await say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
  expect(model.requests.at(-1)?.raw).toContain("what was read");
  await harness.request("compact");
  expect(await say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
  const { data } = await harness.request("get_state");
  // A new harness opens the same session, so what was refused must be known from the session file
  // and not only from the memory of the first one.
  const later = await talk(api, ({ raw }) =>
    /free the heap|poison/.test(raw) ? refusal : { text: "Done." },
  );
  await later.harness.request("switch_session", { sessionPath: (data as JsonRecord).sessionFile });
  // Two rounds, so that the second summary is built on the first: the refused part must not come
  // back through either.
  for (const _ of ["a", "b"]) {
    expect(await later.say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
    await later.harness.request("compact");
  }
  expect(await later.say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
});

test("a request whose answer the server always stops in the middle doesn't stand in the way of the next", async () => {
  const { model, harness, say } = await talk("openai-completions", ({ raw }) =>
    raw.includes("poison") ? { text: "I", ends: "faulted" } : { text: "Done." },
  );
  await say("Work.");
  const refused = say("Drink the poison.");
  // One request for "Work." and two for the poison: by then the answer has been broken off and
  // asked for again. The prompt isn't awaited, because the host would go on trying until it is
  // stopped.
  await expect.poll(() => model.requests.length).toBe(3);
  await harness.request("abort");
  await refused;
  expect(await say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
});

test("a request that was refused for another reason, such as a wrong key, isn't forgotten later", async () => {
  let refusal: string | StrictAnswer | undefined = "API key not valid";
  const { model, harness, say } = await talk("openai-completions", ({ raw }) => {
    if (refusal) return refusal;
    return raw.includes("will be shortened now") ? SUMMARY : { text: "Done." };
  });
  await say("Never touch table 4711.");
  refusal = undefined;
  await say("The key is right now.");
  // A refusal of the answer itself, unlike the wrong key before. Only the request that it meets
  // may be left out; the earlier one about table 4711 must not be dropped along with it.
  refusal = { ends: "refused" };
  await say("And this?");
  refusal = undefined;
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toContain("4711");
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toContain("4711");
});

test("a summary keeps a request that was refused for another reason, whoever writes it and whenever", async () => {
  let isKeyWrong = true;
  const { model, harness, say } = await talk("openai-completions", ({ raw }) => {
    if (isKeyWrong) return "API key not valid";
    return raw.includes("will be shortened now") ? SUMMARY : { text: "Done." };
  });
  await say("Never touch table 4711.");
  isKeyWrong = false;
  // Comes right after the failed request, so the conversation to summarise holds no answer of the
  // model yet.
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toContain("4711");
  isKeyWrong = true;
  await say("Nor table 4712.");
  isKeyWrong = false;
  await say("Go on.");
  // The second summary is written by another provider than the one that refused the request. Both
  // wishes must come through it, in their order.
  await harness.request("set_model", { provider: "anthropic-messages", modelId: "other" });
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toMatch(/4711.*4712/);
});

test("the model knows which request the person has stopped, also after a summary", async () => {
  const { model, harness, say } = await talk("openai-completions", ({ raw }) => {
    if (raw.includes("will be shortened now")) return SUMMARY;
    // Until "Rename it." stands in the request, the server stays silent. If the summary lost those
    // words, the last prompt would get no end either.
    return raw.includes("Rename it.") ? { text: "Done." } : { ends: "never" };
  });
  const stopped = say("Delete the list.");
  await expect.poll(() => model.requests.length).toBe(1);
  await harness.request("abort");
  await stopped;
  await say("Rename it.");
  // The note has to stand between the two requests, so that it can't be taken for the second. The
  // same order is checked before and after the summary.
  const told = /Delete the list\..*The person stopped you here.*Rename it\./s;
  expect(model.requests.at(-1)?.raw).toMatch(told);
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toMatch(told);
});

test("a summary keeps what was asked for before a long log was pasted and subagents had answered", async () => {
  const { model, harness, say } = await talk("openai-completions", ({ raw }) =>
    raw.includes("will be shortened now") ? SUMMARY : { text: "Done." },
  );
  await say("Never touch prod.db.");
  // The question stands before 31,500 characters of log and the instruction after them, so both
  // ends of the message have to be kept; only the middle may go.
  await say(`Why does this fail?\n${"an error in a module\n".repeat(1500)}Answer in one line.`);
  const findings = "a finding\n".repeat(1500);
  // Eight messages of over 15,000 characters each. Half of them are nothing but a subagent's
  // result, the others have words of the person in front of it; neither kind may crowd out the
  // earlier wishes.
  for (let count = 0; count < 4; count++) {
    await say(`${RESULT_MESSAGE_START}${count}.\n${findings}`);
    await say(`Look again.${REQUESTED_RESULT_START}${findings}`);
  }
  await say("And now?");
  await harness.request("compact");
  await say("Go on.");
  const last = model.requests.at(-1)?.raw;
  for (const wish of ["prod.db", "Why does this fail?", "Answer in one line."]) expect(last).toContain(wish);
});

test("a summary within which the server fails is asked for again", async () => {
  const summaries: StrictAnswer[] = [{ text: "<summary>Half", ends: "failed" }, SUMMARY];
  // An entry is taken only when a summary is asked for. Once both are used up, shift gives
  // undefined and the answer falls back to "Done.".
  const { model, harness, say } = await talk(
    "anthropic-messages",
    ({ raw }) => (raw.includes("will be shortened now") && summaries.shift()) || { text: "Done." },
  );
  await say("Work.");
  expect(await harness.request("compact")).toMatchObject({ success: true });
  await say("Go on.");
  // The text must hold the second summary and nothing of the first, half-written one.
  expect(model.requests.at(-1)?.raw).toMatch(/^(?!.*Half).*Noted/s);
});

test("a summary keeps what the person answered to a question", async () => {
  const { model, harness, say } = await talk("openai-completions", ({ raw }, count) => {
    if (raw.includes("will be shortened now")) return SUMMARY;
    return count === 0 ? { calls: [{ id: "0", name: "ask_user_question", args: {} }] } : { text: "Done." };
  });
  const tool = { name: "ask_user_question", label: "Ask", loadMode: "full", parameters: {} };
  await harness.request("set_host_tools", { tools: [tool] });
  const answers = [{ question: "Which tables may go?", answers: ["All but 4711"] }];
  const content = [{ type: "text", text: JSON.stringify({ answers }) }];
  // Not awaited yet, because the run can't end before the test itself has answered the question
  // below.
  const done = say("Clean up.");
  const { id } = await harness.next("host_tool_call");
  harness.send({ type: "host_tool_result", id, result: { content } });
  await done;
  await harness.request("compact");
  await say("Go on.");
  expect(model.requests.at(-1)?.raw).toContain("All but 4711");
});

test("a model gets its thoughts back though the person has chosen no levels for them", async () => {
  // The folder holds no a.txt, which doesn't matter: the test looks only at how the earlier
  // answers are sent back.
  const { model, say } = await talk("openai-responses", (_, count) =>
    count < 2 ? { thought: "Hm.", text: "First a.txt.", ...reading("a.txt") } : { text: "Done." },
  );
  await say("Work.");
  const { include, input } = model.requests.at(-1)?.body ?? {};
  expect(include).toEqual(["reasoning.encrypted_content"]);
  // It is also told that this was no final answer.
  expect(input).toContainEqual(expect.objectContaining({ role: "assistant", phase: "commentary" }));
});

test("an answer whose server gives no reason for its end is whole", async () => {
  const { model, say } = await talk(
    "openai-completions",
    (_, count) => ({ ...(count === 0 ? reading("a.txt") : { text: "Done." }), bare: true }),
    { "a.txt": "what was read" },
  );
  expect(await say("Work.")).toMatchObject({ stopReason: "stop", content: [{ text: "Done." }] });
  // Two requests mean that neither answer was taken for broken and asked for again, though no
  // reason for the end came with it.
  expect(model.requests).toHaveLength(2);
  expect(model.requests.at(-1)?.raw).toContain("what was read");
});

test("calls that the model writes wrongly cost nothing of the conversation", async () => {
  const { model, say } = await talk(
    "openai-completions",
    (_, count) => {
      if (count === 1 || count === 2)
        return "Failed to call a function. See 'failed_generation' for details.";
      return count === 0 ? reading("a.txt") : { text: "Done." };
    },
    { "a.txt": "what was read" },
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  // After two failures the fourth request is letter for letter the second one: nothing is
  // shortened, removed or added, it is simply repeated.
  expect(model.requests.at(-1)?.raw).toBe(model.requests[1]?.raw);
});

test("an answer belongs to the model that was asked, whatever the person chooses meanwhile", async () => {
  // The model is changed while the first answer is still outstanding. The first message must carry
  // the old model, and the request after the tool's result goes to the new one.
  const { harness, say } = await talk("openai-completions", async (_, count) => {
    if (count > 0) return { text: "Done." };
    await harness.request("set_model", { provider: "openai-responses", modelId: "other" });
    return { thought: "Hm.", ...reading("a.txt") };
  });
  await say("Work.");
  const answers = harness.frames.filter(({ type }) => type === "message_end").map(({ message }) => message);
  expect(answers).toMatchObject([
    { provider: "user-practice", model: "practice" },
    { provider: "openai-responses", model: "other" },
  ]);
});

test.each(PROVIDERS)("a model that falls silent after a result is told to go on (%s)", async (api) => {
  const { model, say } = await talk(api, ({ raw }, count) => {
    if (count === 0) return reading("a.txt");
    // The second answer has only a thought, so the host must add the sentence itself. A plain
    // repetition would bring the same thought again.
    return raw.includes("Go on with the work.") ? { text: "Done." } : { thought: "Now I change it." };
  });
  expect(await say("Work.")).toMatchObject({ stopReason: "stop", content: [{ text: "Done." }] });
  expect(model.requests).toHaveLength(3);
});

test("a model that has thought until its limit is told to think less", async () => {
  const { say } = await talk("openai-completions", ({ raw }) => {
    return raw.includes("Think less") ? { text: "Done." } : { thought: "Hm.", ends: "cut" };
  });
  expect(await say("Work.")).toMatchObject({ stopReason: "stop", content: [{ text: "Done." }] });
});

test("a server gets back its calls as it sent them, and what it told of the thoughts before", async () => {
  // A null and a number written as a string, which the host may read in its own way but must send
  // back unchanged.
  const args = { path: "a.txt", offset: null, limit: "5" };
  const { model, say } = await talk("openai-completions", (_, count) =>
    count === 0 ? { thought: "First this.", calls: [{ id: "0", name: "read", args }] } : { text: "Done." },
  );
  await say("Work.");
  // Encoded twice: the arguments are a JSON string within the request, so their quotes appear with
  // backslashes in the raw text.
  expect(model.requests.at(-1)?.raw).toContain(JSON.stringify(JSON.stringify(args)));
  expect(model.requests.at(-1)?.body.messages).toContainEqual(
    expect.objectContaining({
      reasoning_details: [{ type: "reasoning.text", index: 0, text: "First this.", signature: "signed" }],
    }),
  );
});

test("a model with a small context is asked for no longer answer than fits", async () => {
  // 24,400 characters for each read, so a dozen reads are far more than 32,768 tokens. The dozen
  // also stays below the 20 equal calls at which a run is stopped.
  const text = `${"z".repeat(60)}\n`.repeat(400);
  const { model, harness, say } = await talk(
    "openai-completions",
    ({ raw }, count) => {
      if (raw.includes("will be shortened now")) return SUMMARY;
      return count < 12 ? reading("a.txt") : { text: "Done." };
    },
    { "a.txt": text },
    32_768,
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  expect(model.refused).toEqual([]);
  expect(harness.frames.some(({ type }) => type === "auto_compaction_end")).toBe(true);
});

test("a conversation is shortened before its server refuses it, also when its texts have many tokens", async () => {
  const { model, harness, say } = await talk(
    "openai-completions",
    ({ raw }, count) => {
      if (raw.includes("will be shortened now")) return SUMMARY;
      // The limit changes from call to call between 300 and 999: 300 for count 0, 437 for count 1,
      // 422 for count 6. Equal calls would be stopped as repetitions, and the uneven sizes bring
      // the conversation to its limit in steps of different length.
      const args = { path: "a.txt", limit: 300 + ((count * 137) % 700) };
      return count < 60 ? { calls: [{ id: "", name: "read", args }] } : { text: "Done." };
    },
    { "a.txt": `${"z".repeat(59)}\n`.repeat(1000) },
    127_000,
    3,
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  expect(model.refused).toEqual([]);
  expect(harness.frames.some(({ type }) => type === "auto_compaction_end")).toBe(true);
});

test("many changes of a long file make no long conversation", async () => {
  const text = Array.from({ length: 5000 }, (_, index) => `line ${index} of a program;\n`).join("");
  const { harness, say } = await talk(
    "openai-completions",
    (_, count) => {
      // The space after the number makes the place unique, and each call changes another line,
      // from 4000 to 4007.
      const args = { path: "a.txt", old_text: `line ${4000 + count} `, new_text: `changed ${count} ` };
      return count < 8 ? { calls: [{ id: "", name: "edit", args }] } : { text: "Done." };
    },
    { "a.txt": text },
  );
  await say("Work.");
  // The host compares the whole texts with the person's own changes.
  const { result } = harness.frames.find(({ type }) => type === "tool_execution_end") ?? {};
  expect(result).toMatchObject({ details: { oldText: text } });
  const { data } = await harness.request("get_state");
  // The text has 118,890 characters. Eight changes that each stored the whole old text would take
  // 951,120, while less than 356,670 is allowed.
  expect(statSync((data as { sessionFile: string }).sessionFile).size).toBeLessThan(3 * text.length);
  const page = JSON.stringify(await harness.request("get_messages_page", { limit: 3 }));
  // The page shows only the surroundings of the change, and the number of the first line tells
  // where they belong in the file.
  expect(page).toMatch(/line 4000 of.*changed 0 of.*"firstLine":\d{4}/);
});

test("what only the host is told about changes takes nothing of the model's room", async () => {
  const text = Array.from(
    { length: 1000 },
    (_, index) => `line ${index} of a program, with some text\n`,
  ).join("");
  const { harness, say } = await talk(
    "openai-completions",
    (_, count) => {
      const args = { path: "a.txt", old_text: `line ${count} `, new_text: `changed ${count} ` };
      return count < 4 ? { calls: [{ id: "", name: "edit", args }] } : { text: "Done." };
    },
    { "a.txt": text },
    32_768,
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  // The text has 37,890 characters, so four old versions would come to 151,560 and overflow 32,768
  // tokens. No shortening means that they weren't counted or sent.
  expect(harness.frames.some(({ type }) => type === "auto_compaction_end")).toBe(false);
});

test("calls without ids are told apart", async () => {
  // Both calls have the same empty id, so without ids of the host's own their results would be
  // mixed up or one of them lost.
  const calls = ["a.txt", "b.txt"].map((path) => ({ id: "", name: "read", args: { path } }));
  const { model, say } = await talk(
    "openai-completions",
    (_, count) => (count === 0 ? { calls } : { text: "Done." }),
    { "a.txt": "first text", "b.txt": "second text" },
  );
  await say("Work.");
  expect(model.requests.at(-1)?.raw).toMatch(/first text.*second text/);
});

test("a model that writes a call as text is told to make it, and the work goes on", async () => {
  const { model, harness, say } = await talk("openai-completions", (_, count) =>
    count === 0 ? { text: '<tool_call>\n{"name": "read", "arguments": {"path": "a"}}' } : { text: "Done." },
  );
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  expect(model.requests[1]?.raw).toContain("make it as a tool call");
  // It may have been an example at the end of a long answer.
  await say("Go on.");
  // The written call, the hint and the answer to it all stay in the conversation as they were. The
  // summary below must drop the hint, as it isn't a request of the person.
  expect(model.requests[2]?.raw).toMatch(/<tool_call>.*make it as a tool call.*Done\./);
  await harness.request("compact");
  await say("And now?");
  expect(model.requests.at(-1)?.raw).toMatch(/^(?!.*make it as a tool call).*Go on\./s);
});

test("a model that repeats one call is told so, and then stopped", async () => {
  const { model, say } = await talk("openai-completions", () => reading("a.txt"), { "a.txt": "A" });
  expect(await say("Work.")).toMatchObject({
    stopReason: "error",
    errorMessage: expect.stringContaining("20"),
  });
  // Index 3 is the fourth request: the hint comes after three equal calls. The run ends when the
  // twentieth answer brings the same call once more.
  expect(model.requests.findIndex(({ raw }) => raw.includes("several times in a row"))).toBe(3);
  expect(model.requests).toHaveLength(20);
});

test("a tool is also found by its name in capitals", async () => {
  const calls = [{ id: "0", name: "Read", args: { path: "a.txt" } }];
  const answer = (_: StrictRequest, count: number) => (count === 0 ? { calls } : { text: "Done." });
  const { model, say } = await talk("openai-completions", answer, { "a.txt": "what was read" });
  await say("Work.");
  expect(model.requests.at(-1)?.raw).toContain("what was read");
});

test("a connector with hundreds of tools leaves room for the others", async () => {
  const { harness, model, say } = await talk("openai-completions", () => ({ text: "Done." }));
  // The tool for notes is the last of 201, so simply cutting the list at some number would lose
  // just this one.
  const names = [...Array.from({ length: 200 }, (_, index) => `mcp__hub_tool${index}`), "mcp__notes_add"];
  const tools = names.map((name) => ({
    name,
    label: name,
    loadMode: "full",
    parameters: { type: "object" },
  }));
  await harness.request("set_host_tools", { tools });
  await say("Work.");
  expect(sentTools(model.requests[0] as StrictRequest)).toContain("mcp__notes_add");
});

test("a model with a small context gets no more of the workbench's tools than fit, also once its server has told the size", async () => {
  const refusal = "request (9307 tokens) exceeds the available context size (8192 tokens), try increasing it";
  // Reckons four characters for a token, so 32,768 characters are the limit. No size is given to
  // the harness, so it has to learn the 8192 tokens from the words of the refusal.
  const answer = ({ raw }: StrictRequest) => (raw.length > 4 * 8192 ? refusal : { text: "Done." });
  const { harness, say } = await talk("openai-completions", answer);
  // 11,000 characters for each tool. The three descriptions make 33,000, more than the limit by
  // themselves, so at least one must be left out or shortened.
  const description = "Workflows. ".repeat(1000);
  const tools = ["workflow_save", "workflow_run", "workflow_list"].map((name) => {
    return { name, label: name, loadMode: "full", description, parameters: { type: "object" } };
  });
  await harness.request("set_host_tools", { tools });
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
});

/** Whether a request and the answer that it allows take more than this many tokens together. */
const isOver = (max: number) => (request: StrictRequest) =>
  request.raw.length / 4 + Number(request.body.max_tokens ?? request.body.max_output_tokens) > max;
/**
 * Looks only at the tools, as the same words could stand in a message. A request without tools
 * gives undefined, so the callers count on there being some.
 */
const sentTools = ({ body }: StrictRequest) => JSON.stringify(body.tools);

// Each row pairs the server's words with a test that holds until the request is changed
// accordingly. In the row with 32768 tokens, a request of 40,000 characters counts as 10,000
// tokens, so the answer may be allowed at most 22,768, but not less than 8,000: cutting it too far
// is refused as well. In the row about several pictures, more than two pieces after the split mean
// at least two pictures.
test.each<[string, string, (request: StrictRequest) => boolean]>([
  [
    "openai-completions",
    "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
    ({ body }) => body.max_tokens !== undefined,
  ],
  [
    "openai-completions",
    "thinking is enabled but reasoning_content is missing in assistant tool call message at index 2",
    ({ raw }) => raw.includes('"tool_calls"') && !raw.includes('"reasoning_content"'),
  ],
  [
    "anthropic-messages",
    "The `content[].thinking` in the thinking mode must be passed back to the API.",
    ({ raw }) => raw.includes('"tool_use"') && !raw.includes('"thinking"'),
  ],
  [
    "openai-completions",
    "422: stream_options: Extra inputs are not permitted",
    ({ body }) => body.stream_options !== undefined,
  ],
  [
    "anthropic-messages",
    "system.0.cache_control: Extra inputs are not permitted",
    ({ raw }) => raw.includes("cache_control"),
  ],
  [
    "openai-completions",
    "messages.2.content: Input should be a valid string",
    ({ raw }) => raw.includes('"content":null'),
  ],
  [
    "openai-completions",
    "'max_tokens' is too large: 32768. This model's maximum context length is 32768 tokens and your request has 1194 input tokens",
    (request) => isOver(32_768)(request) || Number(request.body.max_tokens) < 8000,
  ],
  [
    "openai-responses",
    "429: Request too large for practice on tokens per min (TPM): Limit 30000, Requested 34000. The input or output tokens must be reduced.",
    isOver(30_000),
  ],
  [
    "openai-completions",
    "Unexpected role 'user' after role 'tool'",
    ({ raw }) => /"role":"tool"[^{}]*\},\{"role":"user"/.test(raw),
  ],
  [
    "openai-completions",
    "500: After the optional system message, conversation roles must alternate user/assistant/... at row 12, column 30",
    ({ raw }) => /"role":"tool"[^{}]*\},\{"role":"user"/.test(raw),
  ],
  [
    "openai-responses",
    "Invalid schema for function 'mcp__notes_add': In context=('properties', 'a'), 'odd' is not permitted.",
    (request) => sentTools(request).includes('"odd":'),
  ],
  [
    "openai-completions",
    "Invalid 'tools[8].function.description': string too long. Expected a string with maximum length 1024, but got a string with length 1400 instead.",
    (request) => /"description":"[^"]{1025}/.test(sentTools(request)),
  ],
  [
    "openai-completions",
    "402: This request requires more credits, or fewer max_tokens. You requested up to 32768 tokens, but can only afford 5333.",
    ({ body }) => Number(body.max_tokens) > 5333,
  ],
  [
    "openai-completions",
    "tool call validation failed: parameters for tool read did not match schema: errors: [`/offset`: expected integer, but got string]",
    (request) => sentTools(request).includes('"offset":{'),
  ],
  [
    "openai-completions",
    "404: No endpoints found that support image input",
    ({ raw }) => raw.includes("image_url"),
  ],
  [
    "openai-completions",
    "At most 1 image(s) may be provided in one request.",
    ({ raw }) => raw.split('"image_url":{').length > 2,
  ],
  [
    "anthropic-messages",
    "tools.8.custom.input_schema: JSON schema is invalid",
    (request) => sentTools(request).includes('"odd":'),
  ],
])("what a server refuses by name is put right (%s, %s)", async (api, reason, isRefused) => {
  let refusals = 0;
  const answer = (request: StrictRequest, count: number) => {
    if (isRefused(request)) {
      refusals++;
      return reason;
    }
    // The first answers read a picture, so that the rows about pictures, calls and tool results
    // have something to refuse. Refused requests count too.
    return count < 3 ? reading("a.png") : { text: "Done." };
  };
  const { harness, say } = await talk(api, answer, { "a.png": Buffer.from(PNG, "base64") });
  // The keyword "odd" isn't part of JSON Schema; the two rows about schemas refuse the tools as
  // long as it is sent.
  const parameters = { type: "object", properties: { a: { type: "string", odd: 1 } } };
  // 7 characters 200 times are 1,400, the length named in the row about descriptions and above its
  // limit of 1,024.
  const description = "Notes. ".repeat(200);
  const tool = { name: "mcp__notes_add", label: "Notes", loadMode: "full", description, parameters };
  await harness.request("set_host_tools", { tools: [tool] });
  expect(await say("Work.")).toMatchObject({ content: [{ text: "Done." }] });
  expect(await say("Go on.")).toMatchObject({ content: [{ text: "Done." }] });
  // One refusal over both prompts: the first correction was right, and it was remembered for "Go
  // on.". A count of 0 would mean that the row no longer tests anything.
  expect(refusals).toBe(1);
});
