/*
 * Feeds hand-written frames from a scripted child to a test engine and compares the events that
 * come out. Each test gets a new engine with a started session. Most frames are handled before
 * `write` returns, so their events can be checked on the next line; a finished compaction asks the
 * child for its context first and has to be waited for. The texts are compared in English, so the
 * language is switched around each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import type { HarnessEventFrame } from "../../harness/child/harness-child.ts";
import { OMP_RETENTION_LIMITS, PART_CONTENT_BYTES } from "../limits.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import { TestEngine } from "../test-engine.fixture.ts";

let host: TestEngine;
let child: ScriptedChild;
let id: string;
beforeEach(async () => {
  setLanguage("en");
  host = new TestEngine();
  ({ id, child } = await host.start());
  // Empties the list in place, so that the tests see only what their own frames cause.
  host.events.splice(0);
});
afterEach(() => {
  host.close();
  // The language is shared by the whole module and would otherwise leak into what runs next.
  setLanguage("pt-BR");
});

const update = (type: string, event: JsonRecord = {}): HarnessEventFrame => ({
  type: "message_update",
  assistantMessageEvent: { type, ...event },
});
const started = { type: "message_start", message: { role: "assistant" } };
const ended = (message: JsonRecord) => ({ type: "message_end", message: { role: "assistant", ...message } });
const events = () => host.events.map(({ event }) => event);

test("each block of a message is a part of its own; its whole text replaces what was streamed", () => {
  // A delta without `contentIndex` belongs to block 0. Block 1 streams "on" and "e" and is
  // published as "one"; block 2 streams nothing and still arrives whole. Block 3 is only white
  // space and gets no closing message, and the tool call's delta gives no event. The second, equal
  // end adds nothing.
  child.write(
    started,
    update("thinking_delta", { delta: "hm" }),
    update("text_delta", { contentIndex: 1, delta: "on" }),
    update("text_delta", { contentIndex: 1, delta: "e" }),
    update("text_start", { contentIndex: 2 }),
    update("text_end", { contentIndex: 2, content: "two" }),
    update("text_delta", { contentIndex: 3, delta: " \n" }),
    update("toolcall_delta", { delta: "x" }),
    ended({ usage: { input: 3, output: 4 } }),
    ended({ usage: { input: 3, output: 4 } }),
  );
  const part = (index: number) => `omp:live:1:1:${index}`;
  expect(events()).toEqual([
    { type: "reasoning-delta", text: "hm", partId: part(0) },
    { type: "assistant-delta", text: "on", partId: part(1) },
    { type: "assistant-delta", text: "e", partId: part(1) },
    { type: "assistant-message", text: "one", partId: part(1) },
    { type: "assistant-message", text: "two", partId: part(2) },
    { type: "assistant-delta", text: " \n", partId: part(3) },
    { type: "reasoning-message", text: "hm", partId: part(0) },
    { type: "usage", usage: { inputTokens: 3, outputTokens: 4, contextLimit: 1000, totalTokens: 7 } },
  ]);
});

test("an answer that stopped at the model's limit does not look whole", () => {
  // The note must be a message of its own after the text, marked as synthetic, so that it isn't
  // taken for the model's words.
  child.write(started, update("text_delta", { delta: "It begins" }), ended({ stopReason: "length" }));
  expect(host.of("assistant-message")).toMatchObject([
    { text: "It begins" },
    { text: expect.stringContaining("token limit"), synthetic: true },
  ]);
});

test("a long part is cut between two characters; what was streamed is whole", () => {
  // One byte for "x" and two for each "é" make 20,001 bytes, so a cut at a byte limit can fall
  // inside a character.
  const delta = `x${"é".repeat(10_000)}`;
  // Rounded up and one more, so that the text is certainly longer than the limit.
  const count = Math.ceil(PART_CONTENT_BYTES / Buffer.byteLength(delta)) + 1;
  child.write(started, ...Array(count).fill(update("text_delta", { delta })), ended({}));
  const [message] = host.of("assistant-message");
  // The text itself has no line break, so the first one separates what was kept from the note.
  const [kept = "", note] = message?.text.split("\n") ?? [];
  expect(note).toMatch(/truncated/);
  expect(delta.repeat(count).startsWith(kept)).toBe(true);
  // A character has at most two bytes here, so a cut that respects characters gives up one byte at
  // most.
  expect(PART_CONTENT_BYTES - Buffer.byteLength(kept)).toBeLessThan(2);
  expect(Buffer.byteLength(message?.text ?? "")).toBeLessThanOrEqual(OMP_RETENTION_LIMITS.canonicalPartBytes);
  // The limit holds for the message that is kept. The deltas all go out, even those beyond it.
  expect(host.of("assistant-delta")).toHaveLength(count);
});

test("a tool call: its start, its address, its end, and the plan it wrote", () => {
  const call = { toolCallId: "1", toolName: "bash" };
  const output = (text: string) => ({ content: [{ type: "text", text }] });
  const serving = output("Local: http://0.0.0.0:3000");
  child.write(
    started,
    update("text_delta", { delta: "I start it" }),
    { ...call, type: "tool_execution_start", args: { command: "npm run dev" } },
    { ...call, type: "tool_execution_update", partialResult: serving },
    { ...call, type: "tool_execution_update", partialResult: serving },
    { ...call, type: "tool_execution_end", result: serving },
    { type: "tool_execution_end", toolCallId: "2", toolName: "todo", result: output("- [x] a\n- [ ] b") },
    { type: "tool_execution_end", toolCallId: "3", toolName: "read", isError: true, result: output("no") },
  );
  expect(host.types()).toEqual([
    "assistant-delta",
    "assistant-message",
    "tool-start",
    "preview-url",
    "tool-end",
    "tool-end",
    "plan",
    "tool-end",
  ]);
  expect(host.of("preview-url")).toMatchObject([{ callId: call.toolCallId, url: "http://localhost:3000/" }]);
  expect(host.of("tool-end").at(-1)).toMatchObject({ name: "read", isError: true, output: "no" });
});

test.each<[string, HarnessEventFrame[], string | undefined]>([
  [
    "a failed model call",
    [ended({ stopReason: "error", errorMessage: " full " })],
    "The model call failed: full",
  ],
  ["one that worked after it", [ended({ stopReason: "error" }), ended({ stopReason: "stop" })], undefined],
  ["one that was cut after it", [ended({ stopReason: "error" }), ended({ stopReason: "length" })], undefined],
  [
    "a run that goes on",
    [{ type: "agent_end", isTerminal: false }, ended({ stopReason: "error" })],
    "The model call failed without details.",
  ],
])("the turn's outcome after %s", (_, frames, message) => {
  // Each case ends one run. A failure counts only if no later answer ended with "stop" or
  // "length", and a frame with `isTerminal: false` must not end the turn before the failure after
  // it is seen.
  child.write(started, ...frames);
  child.end();
  expect(host.of("error").map((error) => error.message)).toEqual(message ? [message] : []);
  expect(host.types().slice(-2)).toEqual([message ? "error" : "done", "done"]);
});

// An interruption outranks its error text. In the long case the white space shrinks to one space
// before the cut, so "a", the space and 238 letters make 240 characters. A frame that says nothing
// counts as completed, just without `tokensBefore`.
test.each<[JsonRecord, JsonRecord]>([
  [
    { aborted: true, errorMessage: "x" },
    { phase: "failed", message: "Compaction interrupted." },
  ],
  [{ errorMessage: `a \n${"b".repeat(500)}` }, { phase: "failed", message: `a ${"b".repeat(238)}` }],
  [{ skipped: true }, { phase: "failed", message: "Nothing to compact." }],
  [{ result: { tokensBefore: 9 } }, { phase: "completed", tokensBefore: 9, tokensAfter: 100 }],
  [{}, { phase: "completed", tokensAfter: 100 }],
])("the child's own compaction: %j", async (frame, event) => {
  child.write({ type: "auto_compaction_end", ...frame });
  // `tokensAfter` comes from a request to the child, so the completed event arrives only after
  // `write` has returned.
  await vi.waitFor(() =>
    expect(host.of("compaction")).toEqual([{ type: "compaction", trigger: "auto", ...event }]),
  );
});

test("a call of a host tool that nobody serves is answered, in a turn and outside", () => {
  const call = { type: "host_tool_call", id: "h", toolName: "browser_use" };
  child.write(call);
  child.end();
  // The turn is over by now, so no run could serve the call. The child still needs its answer.
  child.write(call);
  expect(child.sent("host_tool_result")).toMatchObject([
    { id: "h", isError: true },
    { id: "h", isError: true },
  ]);
  // Answering a stray call must not make the session look busy.
  expect(host.engine.activeSessions(host.registry.readRegistry()).has(id)).toBe(false);
});

test("an answer is told from a remark when a message arrives before the agent goes on", async () => {
  const call = { type: "toolCall", id: "c", name: "read", arguments: {} };
  // In the first round the message arrives after a remark that calls a tool, which is no answer.
  // In the second, "All is well." without a tool call comes just before it, and that is one.
  for (const content of ["first", "second"]) {
    await host.engine.steer(id, content);
    child.say("I look.", { stopReason: "toolUse", content: [call], ends: false });
    if (content === "second") child.say("All is well.", { ends: false });
    child.write({ type: "message_start", message: { role: "user", steering: true, content } });
  }
  child.say("That too.");
  const told = events().flatMap((event) => (event.type === "assistant-message" ? event.text : event.type));
  // One more event stands between the answer's text and `answered`, hence the last but one.
  expect(told.slice(0, told.indexOf("answered")).at(-2)).toBe("All is well.");
  expect(host.of("answered")).toHaveLength(1);
});
