import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import type { PermissionGovernor } from "../../permissions/governor.ts";
import { attachmentDir } from "../../sessions/attachments/attachment-owners.ts";
import { createChildEngine } from "../create-engine.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import type { Engine } from "../state/engine.ts";
import { TestEngine } from "../test-engine.fixture.ts";

setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/** The child runs `command` and asks before it does. */
function askToRun(child: ScriptedChild, command: string, { id = "ask", ...more }: JsonRecord = {}) {
  const { args = {}, ...frame } = more;
  const call = { command, ...(args as JsonRecord) };
  const content = [{ type: "toolCall", name: "bash", arguments: call }];
  const request = {
    type: "extension_ui_request",
    id,
    method: "confirm",
    title: "Allow tool bash?",
    message: `Command: ${command}`,
    ...frame,
  };
  child.write(
    { type: "message_end", message: { role: "assistant", content } },
    { type: "tool_execution_start", toolCallId: `call-${id}`, toolName: "bash", args: call },
    request,
  );
  return request;
}

const answers = (child: ScriptedChild) =>
  child.sent("extension_ui_response").map(({ type: _, ...answer }) => answer);

/** Rules that always say the same; what is written down is noted. */
function governor(decision: "allow" | "deny" | "prompt", notes: string[] = []): PermissionGovernor {
  const pattern = { key: "sp1|cmd|ls", kind: "cmd", tool: "bash", ruleable: true } as const;
  return {
    evaluate: () => ({ decision, reason: "no-rule", pattern, repoRoot: "/r", repoScope: true }),
    problem: () => undefined,
    record: (answer) => void notes.push(`${answer.origin} ${answer.decision}`),
    promotion: () => ({ qualifies: true, decision: "allow", streak: 3, pattern: pattern.key }) as never,
    write: ({ scope }) => {
      notes.push(`rule for ${scope}`);
      return { ok: true } as never;
    },
  };
}

type Modes = Parameters<TestEngine["start"]>[0];

// What happens to a request to run a command: true and false are answers at once, null is a card.
test.each<[string, string, Modes, "allow" | "deny" | "prompt", JsonRecord, boolean | null]>([
  ["a harmless command", "ls", {}, "prompt", {}, true],
  ["any other command", "rm x", {}, "prompt", {}, null],
  ["everything is to be asked", "ls", { permissionMode: "always-ask" }, "allow", {}, null],
  ["nothing is to be asked", "rm x", { permissionMode: "bypass" }, "prompt", {}, true],
  ["a rule refuses what would pass", "rm x", { permissionMode: "bypass" }, "deny", {}, false],
  ["a rule allows it", "rm x", {}, "allow", {}, true],
  ["a rule allows it in plan mode", "rm x", { mode: "plan" }, "allow", {}, null],
  ["it only reads in plan mode", "ls", { mode: "plan" }, "prompt", {}, true],
  ["the call brings its own variables", "ls", {}, "allow", { env: { PATH: "/tmp" } }, null],
])("%s (%s)", async (_, command, modes, decision, args, expected) => {
  host = new TestEngine({ governor: governor(decision) });
  const { child } = await host.start(modes);
  askToRun(child, command, { args });
  expect(answers(child)).toEqual(expected === null ? [] : [{ id: "ask", confirmed: expected }]);
  expect(host.of("permission-asked")).toHaveLength(expected === null ? 1 : 0);
});

test("what the person attached is read without a card, and nothing else outside of the folder", async () => {
  host = new TestEngine();
  vi.stubEnv("VORQ_STORE_ROOT", host.folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { id, child } = await host.start();
  const read = (path: string) =>
    child.write(
      { type: "tool_execution_start", toolCallId: path, toolName: "read", args: { path } },
      { type: "extension_ui_request", id: path, method: "confirm", title: "Allow tool read?", message: path },
      { type: "tool_execution_end", toolCallId: path, toolName: "read", result: {} },
    );
  const attached = join(attachmentDir(id), "list.pdf");
  for (const path of [
    attached,
    join(attachmentDir("other"), "a.pdf"),
    `${attached}/../../../settings.json`,
  ]) {
    read(path);
  }
  expect(answers(child)).toEqual([{ id: attached, confirmed: true }]);
  expect(host.of("permission-asked")).toHaveLength(2);
});

test("subagents are held to the rules of their parent's engine", async () => {
  let parent: Engine | undefined;
  const extend = (engine: Engine) => {
    parent = engine;
    return {};
  };
  host = new TestEngine({ governor: governor("deny"), extend });
  const { id: parentSessionId } = await host.start();
  const subagents = parent && createChildEngine(parent, parent.sink);
  const policy = { runId: "run", parentTurnId: "turn-1", systemPrompt: "", tools: ["bash"] };
  const subagentChild = { ...policy, parentSessionId };
  await subagents?.start(host.turn({ permissionMode: "bypass", subagentChild }));
  const child = host.harness.last;
  await expect.poll(() => child.sent("prompt")).toHaveLength(1);
  askToRun(child, "rm x");
  expect(answers(child)).toEqual([{ id: "ask", confirmed: false }]);
  subagents?.dispose();
});

test("a command with variables of its own is asked each time, and its card offers nothing else", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  for (const [ask, args] of Object.entries({ plain: {}, other: { env: { PATH: "/tmp" } } })) {
    askToRun(child, "make a", { args, id: ask });
    await host.engine.replyPermission(id, ask, "session");
  }
  const isUnique = host.of("permission-asked").map(({ request }) => request.grantKey === request.id);
  expect(isUnique).toEqual([false, true]);
});

test("a path that names a tool of the host approves nothing", async () => {
  host = new TestEngine();
  const { child } = await host.start();
  const ask = { type: "extension_ui_request", method: "confirm", title: "Approve the edit?" };
  child.write(
    { type: "tool_execution_start", toolCallId: "1", toolName: "edit", args: { path: "a" } },
    { ...ask, id: "edit", message: "notes/allow tool ask_user_question" },
  );
  expect(answers(child)).toEqual([]);
  expect(host.of("permission-asked")).toHaveLength(1);
  child.write(
    { type: "tool_execution_start", toolCallId: "2", toolName: "ask_user_question", args: {} },
    { ...ask, id: "question", title: "Allow tool ask_user_question?" },
  );
  expect(answers(child)).toEqual([{ id: "question", confirmed: true }]);
});

test("an answer for the session spares the next card, and may become a rule as it was offered", async () => {
  const notes: string[] = [];
  host = new TestEngine({ governor: governor("prompt", notes) });
  const { id, child } = await host.start();
  child.write(askToRun(child, "make a"));
  const [asked, ...again] = host.of("permission-asked");
  expect([asked?.offer?.scopes, again]).toEqual([["repo", "user"], []]);
  const answer = await host.engine.replyPermission(id, "ask", "session", { promote: { scope: "repo" } });
  expect(answer).toMatchObject({ rule: { written: true, blessRequired: true } });
  expect(notes).toEqual(["human allow", "rule for repo"]);
  await expect(host.engine.replyPermission(id, "ask", "once")).rejects.toThrow("Permission not found.");

  askToRun(child, "make a", { id: "second" });
  expect(answers(child)).toEqual([
    { id: "ask", confirmed: true },
    { id: "second", confirmed: true },
  ]);
  // What was allowed outlives the child, not the session.
  child.end();
  host.engine.refreshProviderConfiguration();
  const next = await host.followUp(id);
  askToRun(next, "make a", { id: "third" });
  expect(answers(next)).toEqual([{ id: "third", confirmed: true }]);
});

test.each<[string[], JsonRecord, JsonRecord]>([
  [["Permitir uma vez", "Negar"], { value: "Permitir uma vez" }, { value: "Negar" }],
  [["Allow once", "Allow always", "Deny"], { cancelled: true }, { value: "Deny" }],
  [["Approve", "No", "Noção"], { value: "Approve" }, { value: "No" }],
])("a choice between %j is answered with the child's own words", async (options, approved, denied) => {
  host = new TestEngine();
  const { id, child } = await host.start();
  askToRun(child, "make a", { method: "select", options, id: "a" });
  askToRun(child, "make b", { method: "select", options, id: "b" });
  await host.engine.replyPermission(id, "a", "once");
  await host.engine.rejectPermission(id, "b");
  expect(answers(child)).toEqual([
    { id: "a", ...approved },
    { id: "b", ...denied },
  ]);
});

test("a question is answered in the words of its card, whatever language is spoken by then", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  child.write({
    type: "extension_ui_request",
    id: "q",
    method: "confirm",
    title: "Sure",
    message: "Really?",
  });
  expect((await host.engine.timeline(id)).questions).toMatchObject([{ id: "q" }]);
  setLanguage("pt-BR");
  await host.engine.replyQuestion(id, "q", [["Yes"]]);
  setLanguage("en");
  expect(answers(child)).toEqual([{ id: "q", confirmed: true }]);
  expect(host.of("question-resolved")).toEqual([
    { type: "question-resolved", requestID: "q", answers: [["Yes"]] },
  ]);
});

test.each<[string, (child: ScriptedChild) => void]>([
  ["no id", (child) => child.write({ type: "extension_ui_request", method: "input", title: "x" })],
  [
    "one id for two questions",
    (child) => {
      child.write({ type: "extension_ui_request", id: "q", method: "input", title: "one" });
      child.write({ type: "extension_ui_request", id: "q", method: "input", title: "other" });
    },
  ],
  [
    "too many questions",
    (child) => {
      for (let id = 0; id < 257; id++)
        child.write({ type: "extension_ui_request", id: `${id}`, method: "input", title: "x" });
    },
  ],
])("a child with %s is stopped, and every card is resolved", async (_, misbehave) => {
  host = new TestEngine();
  const { child } = await host.start();
  misbehave(child);
  expect([child.alive, host.of("error")[0]?.message]).toEqual([
    false,
    expect.stringContaining("interactive requests"),
  ]);
  expect(host.of("question-resolved")).toHaveLength(host.of("question-asked").length);
});

test("the agent's own question: answered, refused, or taken back with its call", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  const ask = (question: string) => {
    const args = { questions: [{ question, options: [{ label: "A" }, { label: "B" }] }] };
    child.write({ type: "host_tool_call", id: question, toolName: "ask_user_question", arguments: args });
    return host.of("question-asked").at(-1)?.request.id ?? "";
  };
  const which = ask("Which?");
  await expect(host.engine.replyQuestion(id, which, [["A", "B"]])).rejects.toThrow("Invalid");
  await host.engine.replyQuestion(id, which, [["A"]]);
  await host.engine.rejectQuestion(id, ask("Again?"));

  const open = [ask("Given up?"), ask("Until the end?")];
  child.write({ type: "host_tool_cancel", targetId: "Given up?" });
  expect(host.of("question-resolved").at(-1)).toEqual({
    type: "question-resolved",
    requestID: open[0],
    rejected: true,
  });
  child.end();
  expect(host.of("question-resolved").at(-1)).toMatchObject({ requestID: open[1], rejected: true });
  await new Promise((resolve) => setImmediate(resolve));
  expect(child.sent("host_tool_result").map((answer) => [answer.id, answer.result])).toEqual([
    ["Which?", { content: [{ type: "text", text: '{"answers":[{"question":"Which?","answers":["A"]}]}' }] }],
    ["Again?", { content: [{ type: "text", text: '{"rejected":true}' }] }],
  ]);
});
