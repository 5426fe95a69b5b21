/*
 * Checks how data from the harness becomes what a page shows, and how answers travel back. Frames
 * turn into question cards and cards into responses, tool results into output text and diffs,
 * stored messages into usage totals and timeline items. Most cases are plain literals passed
 * straight to the functions; the timeline cases also build real envelopes with the prompt writers,
 * so that wrapping and unwrapping are tested against each other. The interface language is shared
 * state, which the hooks set around each test.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { type AskMethod, askMethod, questionFromRequest, uiResponse } from "../child/question-frames.ts";
import { canonicalJson } from "../prompts/canonical-json.ts";
import { goalPrompt } from "../prompts/goal.ts";
import { canonicalHandoff, HANDOFF_PROMPT_PREFIX } from "../prompts/handoff.ts";
import { sessionReferencePrompt } from "../prompts/session-reference.ts";
import { toTimeline } from "./timeline.ts";
import { toolDiffDetail, toolOutput } from "./tool-result.ts";
import { readMessageUsage, replayUsage } from "./usage.ts";

// Expected labels such as "Question" and "Yes" are English, so the language has to be set before
// each test; one test switches it halfway.
beforeEach(() => setLanguage("en"));
afterEach(() => setLanguage("pt-BR"));

describe("questions", () => {
  // Gives the first question of the card, or undefined when the request makes no card. The frame
  // is spread last, so a row could also replace the id or the method.
  const ask = (method: AskMethod, frame: object) =>
    questionFromRequest({ id: "q", method, ...frame }, method, "s")?.questions[0];

  // An undefined third column means that the request is refused. Equal options are accepted, but a
  // missing list, an empty or non-string option and 33 options are not. The last title is 4,097
  // characters long, which is 8,194 bytes in UTF-8.
  test.each<[AskMethod, object, object | undefined]>([
    ["select", { title: "Which?", options: ["a", "a"] }, { question: "Which?", header: "Which?" }],
    ["select", { options: ["a"] }, { question: "", header: "Question" }],
    ["select", { title: "Which?" }, undefined],
    ["select", { options: ["a", ""] }, undefined],
    ["select", { options: ["a", 1] }, undefined],
    ["select", { options: Array(33).fill("a") }, undefined],
    ["confirm", { title: "Go?", message: "Now?" }, { question: "Now?", header: "Go?" }],
    ["confirm", { message: "Now?" }, { question: "Now?", header: "Now?" }],
    ["confirm", {}, undefined],
    ["input", { placeholder: "Name" }, { question: "Name", header: "Question", custom: true }],
    ["input", {}, undefined],
    ["input", { title: "é".repeat(4_097) }, undefined],
  ])("%s %j", (method, frame, question) => {
    // Compares just the fields named in the row, so the rest of the question, such as its options,
    // is not checked here.
    if (question) expect(ask(method, frame)).toMatchObject(question);
    else expect(ask(method, frame)).toBeUndefined();
  });

  test("a header is one short line", () => {
    // The outer spaces go and the line break becomes one character: 14 + 1 + 15 = 30, which still
    // fits without being cut.
    expect(ask("input", { title: ` ${"a".repeat(14)}\n${"b".repeat(15)} ` })?.header).toHaveLength(30);
    // These are 28 + 1 + 5 = 34 characters, too many for a header. The cut falls near the space,
    // which must not remain before the ellipsis, so 29 characters come out.
    const long = `${"a".repeat(28)} ${"b".repeat(5)}`;
    expect(ask("input", { title: long })?.header).toBe(`${"a".repeat(28)}…`);
  });

  test("an answer belongs to its card, whatever the language is by then", () => {
    const card = questionFromRequest({ id: "q", title: "Go?" }, "confirm", "s");
    if (!card) throw new Error("no card");
    // The card was made in English and is answered after the switch. "Yes" must still confirm, so
    // the answer has to be compared with the card's own labels and not with those of the current
    // language.
    setLanguage("pt-BR");
    const response = { type: "extension_ui_response", id: "q" };
    expect(uiResponse("confirm", card, [["Yes"]])).toEqual({ ...response, confirmed: true });
    expect(uiResponse("confirm", card, [["No"]])).toEqual({ ...response, confirmed: false });
    // No answer at all counts as a refusal for a confirmation, whereas an empty choice in a select
    // is reported as cancelled.
    expect(uiResponse("confirm", card, [])).toEqual({ ...response, confirmed: false });
    expect(uiResponse("input", card, [["typed"]])).toEqual({ ...response, value: "typed" });
    expect(uiResponse("select", card, [[]])).toEqual({ ...response, cancelled: true });
  });

  test("other requests of the harness are no questions", () => {
    // Both an unrelated method and a missing one give null, which tells the caller that there is
    // nothing to ask.
    expect([askMethod({ method: "notify" }), askMethod({}), askMethod({ method: "input" })]).toEqual([
      null,
      null,
      "input",
    ]);
  });
});

describe("tool results", () => {
  test("the output is the text parts", () => {
    // The image and the null are skipped, and the empty text adds no blank line: the result is
    // "a\nb", not "a\n\nb".
    const content = [
      { type: "text", text: "a" },
      { type: "image" },
      { type: "text", text: "" },
      null,
      { type: "text", text: "b" },
    ];
    expect(toolOutput({ content })).toBe("a\nb");
    expect(toolOutput(undefined)).toBe("");
  });

  const both = { oldText: "a", newText: "b" };
  // A null in the third column means that no diff is shown. A created file has an empty text
  // before and a deleted one an empty text after, but an update without its old text can't be
  // shown. A path that is too long is left out while the diff stays. In the patch, the first file
  // has lost its snapshots, so the second is taken, with the path of the whole result.
  test.each([
    ["Edit", { ...both, path: "x" }, { path: "x", before: "a", after: "b" }],
    ["write", { op: "create", newText: "b", resolvedPath: "/x" }, { path: "/x", before: "", after: "b" }],
    ["edit", { op: "delete", oldText: "a" }, { before: "a", after: "" }],
    ["edit", { ...both, firstLine: 7 }, { before: "a", after: "b", firstLine: 7 }],
    ["edit", { op: "update", newText: "b" }, null],
    ["edit", { ...both, snapshotsPruned: true }, null],
    ["edit", { ...both, isError: true }, null],
    ["bash", both, null],
    ["edit", { ...both, path: "x".repeat(4_097) }, { before: "a", after: "b" }],
    [
      "apply_patch",
      { path: "p", perFileResults: [{ ...both, snapshotsPruned: true }, both] },
      { path: "p", before: "a", after: "b" },
    ],
  ])("the change of %s %j", (tool, details, diff) => {
    expect(toolDiffDetail(tool, { details })).toEqual(diff);
  });

  test("of a long file the lines around the change are shown, wherever it is", () => {
    const lines = Array.from({ length: 5000 }, (_, index) => `line ${index + 1}`);
    const oldText = lines.join("\n");
    // The empty fallback lets a missing diff fail in the comparisons below, not with a type error
    // while destructuring.
    const changeTo = (newText: string) =>
      toolDiffDetail("edit", { details: { oldText, newText } }) ?? { before: "", after: "" };
    // The first, a middle and the last line: a change with nothing before it, with long text on
    // both sides, and with nothing after it.
    for (const place of [0, 2500, 4999]) {
      const newText = lines.with(place, "changed").join("\n");
      const { before, after, firstLine = 1 } = changeTo(newText);
      const lineOf = (text: string) => text.split("\n")[place + 1 - firstLine];
      expect([lineOf(before), lineOf(after)]).toEqual([`line ${place + 1}`, "changed"]);
      // Each side must be one unbroken piece of its own text, without a mark for omitted lines
      // inside.
      expect([oldText.includes(before), newText.includes(after)]).toEqual([true, true]);
    }
    // A notebook has its pictures in single lines.
    const picture = "A".repeat(300_000);
    const notebook = (title: string) => ["{", picture, title, picture, "}"].join("\n");
    const shown = toolDiffDetail("edit", { details: { oldText: notebook("a"), newText: notebook("b") } });
    expect(shown).toEqual({ firstLine: 3, before: "a", after: "b" });
    // Lines left out between two changes must not look like a change.
    const { before, after } = changeTo(lines.with(0, "changed").with(4999, "changed too").join("\n"));
    // With changes in the first and the last line there is no common start or end to drop, so both
    // sides are shortened in the middle or at the end by `capDetail`. They get the same omitted
    // count, taken from the longer side, so their last lines must agree.
    expect(before.split("\n").at(-1)).toBe(after.split("\n").at(-1));
  });
});

test("usage of a message and of a history", () => {
  const message = (input: number, further = {}) => ({
    role: "assistant",
    usage: { input, cacheRead: 5 },
    ...further,
  });
  // Cached tokens count as input: 10 + 5 = 15. The missing output counts as 0.
  expect(readMessageUsage(message(10), "openai:gpt-5-mini")).toEqual({
    inputTokens: 15,
    outputTokens: 0,
    contextLimit: 272_000,
  });
  // A usage made up of zeros is treated like none, so it can't replace an earlier real one in a
  // replay.
  expect(readMessageUsage({ usage: { input: 0, output: 0 } }, "m")).toBeNull();
  const history = [
    message(10),
    null,
    { role: "user" },
    message(25, { model: "openai:gpt-4.1" }),
    { role: "assistant" },
  ];
  // The last message with a usage gives the input, 25 + 5 = 30, and the limit of its own model,
  // not of the fallback. The total adds both messages: 15 + 30 = 45.
  expect(replayUsage(history, "m")).toEqual({
    inputTokens: 30,
    outputTokens: 0,
    contextLimit: 1_047_576,
    totalTokens: 45,
  });
  // A context window passed by the caller takes precedence over the limit known for the model.
  expect(replayUsage(history, "m", 7)?.contextLimit).toBe(7);
  expect(replayUsage([], "m")).toBeUndefined();
});

describe("timeline", () => {
  const text = (content: string) => ({ type: "text", text: content });
  const call = { type: "toolCall", id: "c", name: "edit", arguments: { path: "x" } };
  const result = {
    role: "toolResult",
    toolCallId: "c",
    content: [text("done")],
    details: { oldText: "a", newText: "b" },
  };

  test("calls stand where they were made, with their results", () => {
    const app = { instanceId: "i", serverId: "s", toolName: "t", resourceUri: "u" };
    // The first result comes before its call and is therefore ignored, yet it takes index 0, so
    // the first prompt is `omp:1`. In the answer, the blank text takes slot 1, so "ok" is
    // `omp:2:2`. The timestamp of -1 yields no `at`.
    const history = [
      result,
      { role: "user", content: [text("one")], timestamp: 7 },
      {
        role: "assistant",
        content: [{ type: "thinking", thinking: "hm" }, text(" "), text("ok"), call],
        timestamp: 8,
      },
      result,
      { role: "system" },
      { role: "user", content: "two", timestamp: -1 },
    ];
    expect(toTimeline(history, new Map([[1, "plan"]]), undefined, new Map([["c", app]]))).toEqual([
      { kind: "user", text: "one", partId: "omp:1", turnIndex: 0, at: 7 },
      { kind: "reasoning", text: "hm", partId: "omp:2:0" },
      { kind: "assistant", text: "ok", partId: "omp:2:2", at: 8 },
      {
        kind: "tool",
        partId: "omp:2:3",
        tool: {
          callId: "c",
          name: "edit",
          args: { path: "x" },
          app,
          output: "done",
          isError: false,
          detail: { before: "a", after: "b" },
        },
      },
      { kind: "user", text: "two", partId: "omp:5", turnIndex: 1, mode: "plan" },
    ]);
  });

  test("a text in which the agent was cut off is shown once, also if the agent has stored it", () => {
    // Both texts were told at 9, before the stored answer of 10, so they are first inserted ahead
    // of it. "The first" is then removed because "The first half" starts with it; "Another" has no
    // stored twin and stays.
    const told = ["The first", "Another"].map((begun, index) => ({
      at: 9,
      item: { kind: "assistant" as const, text: begun, partId: `told:${index}`, cutOff: true as const },
    }));
    const history = [
      { role: "user", content: "go", timestamp: 7 },
      { role: "assistant", content: [text("The first half")], timestamp: 10 },
    ];
    const items = toTimeline(history, undefined, undefined, undefined, new Map([[0, { told }]]));
    expect(items).toMatchObject([
      { text: "go" },
      { text: "Another", cutOff: true },
      { text: "The first half" },
    ]);
  });

  test("a result that arrives while the agent works ends neither its answer nor begins its work", () => {
    // Stands for a user message without text, which starts a turn but gives no item of its own.
    const result = { role: "user", content: "" };
    const said = (words: string) => ({ role: "assistant", content: [text(words)] });
    const history = [
      { role: "user", content: "go", timestamp: 1 },
      said("I look."),
      { role: "toolResult", toolCallId: "1", content: [] },
      result,
      said("Done."),
      result,
    ];
    // Turn 1 begins with the first empty message. Its end is written to the request of turn 0,
    // which gets `endedAt` 9 but no `startedAt`, since that request lies before the turn's own
    // items.
    const pasts = new Map([[1, { startedAt: 5, over: { at: 9, outcome: "done" as const } }]]);
    const [request, ...answers] = toTimeline(history, undefined, undefined, undefined, pasts);
    expect(request).toEqual({ kind: "user", text: "go", partId: "omp:0", turnIndex: 0, at: 1, endedAt: 9 });
    expect(answers.map((item) => item.kind === "assistant" && item.final)).toEqual([undefined, true]);
  });

  test("a prompt shows as it was typed, or as the host recorded it", () => {
    const goal = { version: 1 as const, status: "active" as const, objective: "Ship" };
    const typed = "see [#Plan](#session:a)";
    const attached = "\n\nVORQ_CODE_ATTACHMENTS_V1\n- /a.txt";
    const history = [
      "hidden",
      "hidden too",
      goalPrompt(goal, sessionReferencePrompt(typed)),
      goalPrompt(goal, attached),
      attached.trim(),
    ];
    const records = history.map((content) => ({ role: "user", content }));
    // Null hides a prompt and a string replaces it. The hidden one still uses up turn 0, so the
    // items below start at turn 1.
    const shown = new Map([
      [0, null],
      [1, `ask @reviewer${attached}`],
    ]);
    // A prompt without text is kept when it has attachments, with or without blank lines before
    // the block.
    expect(toTimeline(records, undefined, shown)).toMatchObject([
      { text: "ask @reviewer", turnIndex: 1, attachments: [{ path: "/a.txt" }] },
      { text: typed, turnIndex: 2 },
      { text: "", turnIndex: 3, attachments: [{ path: "/a.txt" }] },
      { text: "", turnIndex: 4, attachments: [{ path: "/a.txt" }] },
    ]);
  });

  test("declarations are hidden once the session knows their protocol", () => {
    const answer = { role: "assistant", content: [text("Done.\n```vorq-handoff\n- a\n```")] };
    const handoff = canonicalHandoff({ contract: true, outstanding: [] });
    // The keys must stand in this order, because unwrapping encodes the envelope again and
    // compares the two texts.
    const prompt = HANDOFF_PROMPT_PREFIX + canonicalJson({ version: 1, handoff, request: "go" });
    const texts = toTimeline([answer, { role: "user", content: prompt }, answer]).map(
      (item) => "text" in item && item.text,
    );
    // The same answer is shown whole before the handoff prompt, and without its block after it.
    expect(texts).toEqual([answer.content[0]?.text, "go", "Done."]);
  });
});
