/*
 * Drives permission and question cards from both ends: a scripted child writes request frames, and
 * the tests compare the frames it gets back with the events that the engine emits. Tests put their
 * engine in one shared variable, which is closed after each of them. A stub governor fixes what
 * the rules decide, and the subagent tests run a second engine built on the first, whose events
 * arrive in the same place. An empty list of answers means that the child is still waiting for a
 * card.
 */
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { initRepository } from "../../git/git.fixture.ts";
import type { PermissionGovernor } from "../../permissions/governor.ts";
import { attachmentDir } from "../../sessions/attachments/attachment-owners.ts";
import { createChildEngine } from "../create-engine.ts";
import type { ScriptedChild } from "../scripted-child.fixture.ts";
import type { Engine } from "../state/engine.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// The expected messages below are English. The language is shared by the whole module, so a test
// that switches it has to switch it back.
setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/** The child wants to run `command` and asks for permission. */
function askToRun(child: ScriptedChild, command: string, { id = "ask", ...more }: JsonRecord = {}) {
  // `args` goes into the tool call and the remaining fields into the request frame, where they can
  // replace the defaults, such as the method.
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
  // The call is announced before the request, because the approval is read against the calls in
  // flight and the last tool calls of the session.
  child.write(
    { type: "message_end", message: { role: "assistant", content } },
    { type: "tool_execution_start", toolCallId: `call-${id}`, toolName: "bash", args: call },
    request,
  );
  // Returned so that a test can write the identical frame a second time.
  return request;
}

/**
 * Drops the frame type, so that expectations hold just the id and the answer itself.
 */
const answers = (child: ScriptedChild) =>
  child.sent("extension_ui_response").map(({ type: _, ...answer }) => answer);

/** Rules that always give this decision; `notes` gets what would be stored. */
function governor(decision: "allow" | "deny" | "prompt", notes: string[] = []): PermissionGovernor {
  // The pattern is the same whatever the command, so the outcome depends on the decision passed in
  // and not on how a key is built.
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

// A request to run a command: true and false mean that it is answered at once, null that a card appears.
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
  // In plan mode "rm x" is not read-only, so the allowing rule may not be applied and a card
  // appears, while "ls" passes as reading. Under bypass a rule is still asked whether it denies,
  // which gives the false in the fifth row.
  askToRun(child, command, { args });
  // Either one answer and no card, or no answer and one card: a request must not end up with both
  // or with neither.
  expect(answers(child)).toEqual(expected === null ? [] : [{ id: "ask", confirmed: expected }]);
  expect(host.of("permission-asked")).toHaveLength(expected === null ? 1 : 0);
});

test("the card says so when git may start programs that the folder names", async () => {
  host = new TestEngine();
  initRepository(host.cwd);
  const { child } = await host.start();
  askToRun(child, "cd . && git status", { id: "ordinary" });
  // Commands that may run git are decided after the repository has been inspected, so the card
  // doesn't appear within the same tick.
  await expect.poll(() => host.of("permission-asked")).toHaveLength(1);
  // With this setting git runs ./run as part of "git status", so from here on even a plain status
  // starts a program.
  appendFileSync(join(host.cwd, ".git/config"), "[core]\n\tfsmonitor = ./run\n");
  for (const [id, command] of ["git status", "cd . && git status"].entries()) {
    askToRun(child, command, { id: `${id}` });
    // One card is there already, so the rounds with id 0 and 1 wait for two and three cards.
    await expect.poll(() => host.of("permission-asked")).toHaveLength(id + 2);
  }
  const noted = host.of("permission-asked").map(({ request }) => request.startsPrograms);
  // The first entry is undefined and not false, because the field is added only when programs
  // would start.
  expect(noted).toEqual([undefined, true, true]);
});

test("a call that a rule refused counts as refused, not as failed", async () => {
  host = new TestEngine({ governor: governor("deny") });
  const { child } = await host.start();
  askToRun(child, "rm x");
  // The defaults keep the destructuring from throwing when no tool-start came, so the failure
  // shows in the assertion at the end.
  const [{ callId = "" } = {}] = host.of("tool-start");
  child.write({
    type: "tool_execution_end",
    toolCallId: callId,
    toolName: "bash",
    isError: true,
    result: {},
  });
  // The child reports nothing but an error; that the call was refused is known from the denial
  // given before.
  expect(host.of("tool-end")).toMatchObject([{ callId, isError: true, refused: true }]);
});

test("what the person attached is read without a card, and nothing else outside of the folder", async () => {
  host = new TestEngine();
  vi.stubEnv("VORQ_STORE_ROOT", host.folder);
  // The variable belongs to the whole process and would otherwise reach the tests that follow.
  onTestFinished(() => void vi.unstubAllEnvs());
  const { id, child } = await host.start();
  // The path serves as the id of both call and request, so the answers tell which file was let
  // through. The call ends at once, so that the next path isn't read against an older call still
  // in flight.
  const read = (path: string) =>
    child.write(
      { type: "tool_execution_start", toolCallId: path, toolName: "read", args: { path } },
      { type: "extension_ui_request", id: path, method: "confirm", title: "Allow tool read?", message: path },
      { type: "tool_execution_end", toolCallId: path, toolName: "read", result: {} },
    );
  const attached = join(attachmentDir(id), "list.pdf");
  // Own attachment, attachment of another session, and a path that starts like the own one but
  // climbs out of it. The last is a template string, since join would resolve the dots and hide
  // the case.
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

/** An engine with a session, and a function that starts a subagent of it. */
async function withSubagents(options: { governor?: PermissionGovernor } = {}) {
  let parent: Engine | undefined;
  // The hook is used just to get hold of the engine, from which the child engine is made; it adds
  // nothing.
  const extend = (engine: Engine) => {
    parent = engine;
    return {};
  };
  host = new TestEngine({ ...options, extend });
  const session = await host.start();
  // The child engine gets the parent's sink, so events of subagents can be read through `host.of`
  // as well.
  const subagents = parent && createChildEngine(parent, parent.sink);
  onTestFinished(() => void subagents?.dispose());
  const policy = { runId: "run", parentTurnId: "turn-1", systemPrompt: "", tools: ["bash"] };
  const subagentChild = { ...policy, parentSessionId: session.id };
  const run = async (modes: Modes = {}) => {
    const started = await subagents?.start(host.turn({ ...modes, subagentChild }));
    // Taken right after the start, since `last` points to another child as soon as a further one
    // is started.
    const child = host.harness.last;
    // Waits until the prompt has reached the child, so that its requests fall into a running turn.
    await expect.poll(() => child.sent("prompt")).toHaveLength(1);
    return { id: started?.sessionId ?? "", child };
  };
  return { ...session, subagents, run };
}

test("the agent's question and its plan need no permission, whatever is to be asked", async () => {
  host = new TestEngine();
  const { child } = await host.start({ permissionMode: "always-ask" });
  for (const [tool, title = `Allow tool ${tool}?`] of [["todo"], ["write"], ["ask"], ["ask", "Allow it?"]]) {
    const toolCallId = `${tool} ${title}`;
    child.write(
      { type: "tool_execution_start", toolCallId, toolName: tool, args: { content: "x" } },
      { type: "extension_ui_request", id: toolCallId, method: "confirm", title },
      { type: "tool_execution_end", toolCallId, toolName: tool, result: {} },
    );
  }
  // Two of the four requests get a card: "write" is not a tool that merely talks, and the second
  // "ask" has a title other than the exact "Allow tool ask?".
  expect(answers(child).map(({ id }) => id)).toEqual(["todo Allow tool todo?", "ask Allow tool ask?"]);
});

test("the person hears of a command that is too long to be shown, and was refused", async () => {
  host = new TestEngine({ governor: governor("prompt") });
  const { child } = await host.start();
  askToRun(child, `echo ${"x".repeat(16_384)}`);
  // An approval that can't be read is cancelled, not denied, and is not shown as an ordinary
  // question either. The error event is then the person's one hint that something was refused.
  expect(answers(child)).toEqual([{ id: "ask", cancelled: true }]);
  expect(host.of("error")).toMatchObject([{ message: expect.stringContaining("too long") }]);
});

test("rules that can't be read are a problem of the session, not of its subagents", async () => {
  const unreadable = { ...governor("prompt"), problem: () => "unreadable" };
  const session = await withSubagents({ governor: unreadable });
  const { child } = await session.run();
  askToRun(child, "rm x");
  // The subagent asks first: with no error so far, the one found below must come from the parent's
  // session.
  expect([host.of("permission-asked").length, host.of("error")]).toEqual([1, []]);
  askToRun(session.child, "rm x");
  expect(host.of("error")).toMatchObject([{ message: "unreadable" }]);
});

test("subagents are held to the rules of their parent's engine", async () => {
  const { run } = await withSubagents({ governor: governor("deny") });
  // Bypass would approve the command at once, so the refusal has to come from the rule.
  const { child } = await run({ permissionMode: "bypass" });
  askToRun(child, "rm x");
  expect(answers(child)).toEqual([{ id: "ask", confirmed: false }]);
});

test("what is allowed for the session holds for its subagents, and for the cards that wait already", async () => {
  const { id, child, run, subagents } = await withSubagents();
  const first = await run();
  askToRun(first.child, "make a");
  askToRun(first.child, "make a", { id: "waits" });
  // "waits" repeats the command of "ask" and so shares its grant key; "other" has a different
  // command and must stay open.
  askToRun(first.child, "make b", { id: "other" });
  await subagents?.replyPermission(first.id, "ask", "session");
  const allowed = (ask: string) => ({ id: ask, confirmed: true });
  expect(answers(first.child)).toEqual([allowed("ask"), allowed("waits")]);

  const second = await run();
  // A subagent started later and the parent itself both profit from the grant, without a card of
  // their own.
  for (const agent of [second.child, child]) {
    askToRun(agent, "make a");
    expect(answers(agent)).toEqual([allowed("ask")]);
  }
  askToRun(child, "make b", { id: "own" });
  await host.engine.replyPermission(id, "own", "session");
  // The parent's answer for "make b" also settles the subagent's card "other", which makes its two
  // answers three.
  expect(answers(first.child)).toHaveLength(3);
});

test("a command with variables of its own is asked each time, and its card offers nothing else", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // The plain call comes first and is granted for the session. The second has the same command,
  // yet its variables make it a request for the person alone, so the grant doesn't cover it.
  for (const [ask, args] of Object.entries({ plain: {}, other: { env: { PATH: "/tmp" } } })) {
    askToRun(child, "make a", { args, id: ask });
    await host.engine.replyPermission(id, ask, "session");
  }
  // Such a request carries its own id as grant key, so a permission given for it matches no
  // request with another id.
  const isUnique = host.of("permission-asked").map(({ request }) => request.grantKey === request.id);
  expect(isUnique).toEqual([false, true]);
});

test("a path that names a tool of the host approves nothing", async () => {
  host = new TestEngine();
  const { child } = await host.start();
  const ask = { type: "extension_ui_request", method: "confirm", title: "Approve the edit?" };
  // The message contains the name of a host tool inside a path, but the call in flight is "edit",
  // so the name is not believed and a card appears.
  child.write(
    { type: "tool_execution_start", toolCallId: "1", toolName: "edit", args: { path: "a" } },
    { ...ask, id: "edit", message: "notes/allow tool ask_user_question" },
  );
  expect(answers(child)).toEqual([]);
  expect(host.of("permission-asked")).toHaveLength(1);
  // Now a call of that very tool is in flight, which is enough for the same name to be answered
  // without a card, although "edit" has not ended.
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
  // The helper has written the request already, so this sends an exact duplicate. It is ignored:
  // one card remains and the turn goes on.
  child.write(askToRun(child, "make a"));
  const [asked, ...again] = host.of("permission-asked");
  expect([asked?.offer?.scopes, again]).toEqual([["repo", "user"], []]);
  const answer = await host.engine.replyPermission(id, "ask", "session", { promote: { scope: "repo" } });
  expect(answer).toMatchObject({ rule: { written: true, blessRequired: true } });
  expect(notes).toEqual(["human allow", "rule for repo"]);
  // The card left the table with the first answer, so a late second one is turned down.
  await expect(host.engine.replyPermission(id, "ask", "once")).rejects.toThrow("Permission not found.");

  askToRun(child, "make a", { id: "second" });
  expect(answers(child)).toEqual([
    { id: "ask", confirmed: true },
    { id: "second", confirmed: true },
  ]);
  // A permission for the session also holds for its next child.
  child.end();
  host.engine.refreshProviderConfiguration();
  const next = await host.followUp(id);
  askToRun(next, "make a", { id: "third" });
  expect(answers(next)).toEqual([{ id: "third", confirmed: true }]);
  // Who then wants to be asked always is asked about this too.
  next.end();
  const careful = await host.followUp(id, { permissionMode: "always-ask" });
  askToRun(careful, "make a", { id: "fourth" });
  // The grant is still there, but always-ask passes over it, so the child waits for its card.
  expect(answers(careful)).toEqual([]);
});

// In the second row "Allow once" and "Allow always" both match, so picking one would be a guess
// and the approval goes out as a cancel. In the third "Noção" doesn't count as "No", since a
// letter follows the matched part, which leaves one refusing option.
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
  // Makes sure that the card exists with its English words before the language changes.
  expect((await host.engine.timeline(id)).questions).toMatchObject([{ id: "q" }]);
  setLanguage("pt-BR");
  // "Yes" is the label that the card was made with; it has to be understood although the interface
  // now speaks Portuguese.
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
      // The two frames differ in their title, which makes the reused id a conflict; an exact
      // repeat would be ignored instead.
      child.write({ type: "extension_ui_request", id: "q", method: "input", title: "one" });
      child.write({ type: "extension_ui_request", id: "q", method: "input", title: "other" });
    },
  ],
  [
    "too many questions",
    (child) => {
      // The ids all differ, so it is the number of open cards that ends the turn here, not a
      // repeated id.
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
  // Compares the counts, since they vary by case: without an id no card was ever shown, and with a
  // reused id there was one.
  expect(host.of("question-resolved")).toHaveLength(host.of("question-asked").length);
});

test("the agent's own question: answered, refused, or taken back with its call", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // Returns the id of the card. It is made by the host and differs from the id of the tool call,
  // for which the question text is used.
  const ask = (question: string) => {
    const args = { questions: [{ question, options: [{ label: "A" }, { label: "B" }] }] };
    child.write({ type: "host_tool_call", id: question, toolName: "ask_user_question", arguments: args });
    return host.of("question-asked").at(-1)?.request.id ?? "";
  };
  const which = ask("Which?");
  // Two answers to a question that takes one are rejected before the card is removed, so the same
  // card can be answered properly in the next step.
  await expect(host.engine.replyQuestion(id, which, [["A", "B"]])).rejects.toThrow("Invalid");
  await host.engine.replyQuestion(id, which, [["A"]]);
  await host.engine.rejectQuestion(id, ask("Again?"));

  const open = [ask("Given up?"), ask("Until the end?")];
  // The cancel names the tool call, not the card; the abort of that call is what declines its
  // card, while the other one stays open.
  child.write({ type: "host_tool_cancel", targetId: "Given up?" });
  expect(host.of("question-resolved").at(-1)).toEqual({
    type: "question-resolved",
    requestID: open[0],
    rejected: true,
  });
  // The end of the child has to resolve the card that is left, or it would wait for an answer that
  // nobody can use.
  child.end();
  expect(host.of("question-resolved").at(-1)).toMatchObject({ requestID: open[1], rejected: true });
  // Lets pending promise callbacks run first, so that a late result would be seen by the check
  // below.
  await new Promise((resolve) => setImmediate(resolve));
  // Four questions were asked but two results are sent: the cancelled call and the one cut off by
  // the child's end get none.
  expect(child.sent("host_tool_result").map((answer) => [answer.id, answer.result])).toEqual([
    ["Which?", { content: [{ type: "text", text: '{"answers":[{"question":"Which?","answers":["A"]}]}' }] }],
    ["Again?", { content: [{ type: "text", text: '{"rejected":true}' }] }],
  ]);
});
