/*
 * Runs the host tools through a whole engine with a fake child, from the offer of tools to the
 * answer of a call. Most tests start a turn, let the child call a tool with callHost, and compare
 * the answer or the permission cards that the engine emitted. The fakes at the top echo or record
 * what they were given, so a test can tell which session, turn or approval reached them. Calls
 * that wait for a person stay pending until the test replies, so they are awaited after the reply.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import type { WorkflowRun } from "../../../shared/workflows/workflow-run.ts";
import type { McpApps } from "../../connectors/apps/app-registry.ts";
import type { SubagentChildPolicy } from "../../runners/session-runner.ts";
import type { ParentTurnCapture } from "../../subagents/runs/parent-turns.ts";
import type { SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import type { BrowserHost } from "../../tools/browser.ts";
import { scheduleTools } from "../../tools/schedule.ts";
import { whiteboardTools } from "../../tools/whiteboard.ts";
import type { WorkflowManager } from "../../workflows/workflow-manager.ts";
import type { EngineExtensions, EngineOptions } from "../state/engine.ts";
import type { SubagentAccess } from "../state/subagent-access.ts";
import { newWork } from "../state/turns/turn-work.ts";
import { TestEngine } from "../test-engine.fixture.ts";

// The expectations compare English message texts.
setLanguage("en");
let host: TestEngine;
// Each test assigns its own engine to host, and this closes it.
afterEach(() => host.close());

/**
 * Rejects when called, so a test that reaches such a service by mistake gets an error as its
 * answer.
 */
const never = () => Promise.reject(new Error("unused"));
const sessionTools = [
  scheduleTools({ create: never, list: async () => ({ tasks: [] }), cancel: never }),
  whiteboardTools({ read: never, apply: never }),
];
const browser: BrowserHost = {
  // Echoes the session it was called for, which shows whose browser was driven. A tabId is
  // returned only for actions that have one.
  execute: async (sessionId, action) => ({ sessionId, ...("tabId" in action && { tabId: action.tabId }) }),
  nameOf: async () => "Comment",
  siteOf: async () => "shop.example",
};

const role = { name: "reviewer", description: "", enabled: true, effective: true, source: { scope: "user" } };
const finished = { id: "run", definition: { name: "reviewer" }, status: "completed", result: "fine" };

/** Stands in for the manager of subagents and workflows, and notes what it was asked. */
function delegation(asked: unknown[] = []): () => EngineExtensions {
  // Partial, then cast: a manager method that is not listed here is undefined, and code that
  // begins to call it fails in these tests until it is added.
  const subagents: Partial<SubagentManager> = {
    captureParent: async (turn) => void asked.push(turn),
    definitionsIn: async () => [{ ...role, tools: "inherit", model: "inherit" } as never],
    resetDeliveryFailures: () => {},
    definitions: () => [{ ...role, tools: "inherit", model: "inherit" } as never],
    run: async (...of) => {
      // Keeps the session, the arguments and the turn id, and drops what follows, so that the
      // record can be compared exactly.
      asked.push(of.slice(0, 3));
      return finished as unknown as SubagentRun;
    },
    list: () => [],
    pendingInteractions: () => ({ questions: [], permissions: [] }),
    withUsage: (_, usage) => usage,
    deliverPending: async () => {},
    dispose: () => {},
  };
  // The epoch of 7 comes back in the workflow_resume test as the state that the person approved.
  const workflow = { id: "flow", definition: { name: "w" }, epoch: 7, steps: [] } as unknown as WorkflowRun;
  // "Long. " has 6 characters, so one step has 1,200 and the 100 definitions below have 120,000
  // together.
  const steps = [{ assignment: "Long. ".repeat(200) }];
  const workflows: Partial<WorkflowManager> = {
    definitions: () => Array.from({ length: 100 }, (_, index) => ({ name: `w${index}`, steps }) as never),
    status: () => workflow,
    // Gathers whatever follows the signal, which is the approval flag and the epoch.
    resume: async (_session, _request, _turn, _signal, ...approval) => {
      asked.push(approval);
      return workflow;
    },
  };
  const access: SubagentAccess = {
    existing: () => undefined,
    obtain: () => subagents as SubagentManager,
    workflows: () => workflows as WorkflowManager,
  };
  return () => ({ subagents: access });
}

/**
 * A tool's text that is itself JSON is escaped once more here, which is why some expectations
 * contain backslashes or a double stringify.
 */
const textOf = (answer: JsonRecord) => JSON.stringify(answer.result);

// The columns are the title, the engine's options, the mode, the expected tools and a part of the
// answer to whiteboard_apply. The tools are compared as one string, so their order counts too:
// question, browser, session context, session tools, workflows, subagents.
test.each<[string, EngineOptions, "build" | "plan", string, string]>([
  ["what every host has", {}, "build", "ask_user_question read_session_context", "delegation is unavailable"],
  [
    "what has a service",
    { browser, sessionTools, extend: delegation() },
    "build",
    "ask_user_question browser_use read_session_context schedule_create schedule_list schedule_cancel " +
      "whiteboard_read whiteboard_apply " +
      "workflow_save workflow_list workflow_run workflow_status workflow_cancel workflow_resume " +
      "subagent_list subagent_run subagent_send_message subagent_resume subagent_wait subagent_cancel",
    "Invalid whiteboard",
  ],
  [
    "to a plan only what changes nothing",
    { sessionTools },
    "plan",
    "ask_user_question read_session_context schedule_list schedule_cancel whiteboard_read",
    "Plan mode cannot edit the whiteboard",
  ],
])("the agent is offered %s", async (_, services, mode, expected, refusal) => {
  host = new TestEngine(services);
  const { child } = await host.start({ mode });
  expect(child.hostTools.join(" ")).toBe(expected);
  // Called in each row, offered or not. With the service in build mode the empty arguments reach
  // the tool's own check, while the other rows are refused earlier.
  expect(textOf(await child.callHost("whiteboard_apply", {}))).toContain(refusal);
});

test("a child gets its tools once, and again when it has lost one", async () => {
  host = new TestEngine();
  const { id, child } = await host.idle(["one", "two"]);
  expect(child.sent("set_host_tools")).toHaveLength(1);
  // Makes the child report one tool fewer. The definitions have not changed, so it is the
  // comparison with the child's active tools that causes the second registration.
  child.hostTools.pop();
  (await host.followUp(id)).end();
  expect(child.sent("set_host_tools")).toHaveLength(2);
});

test("a child that was started to be read has its tools before a request comes, and gets them once", async () => {
  host = new TestEngine({ browser, sessionTools, extend: delegation() });
  const { id, child } = await host.idle();
  child.kill();
  // Reading the timeline with no live child starts a new one, and that child gets its tools ahead
  // of a turn.
  await host.engine.timeline(id);
  const reader = host.harness.last;
  // The tools are set in the background, so the test has to wait for them. The list must equal
  // that of a child which has run a turn.
  await vi.waitFor(() => expect(reader.hostTools).toEqual(child.hostTools));
  expect(await host.followUp(id)).toBe(reader);
  expect(reader.sent("set_host_tools")).toHaveLength(1);
  reader.kill();
  // The request comes while the tools are still being set.
  await host.engine.timeline(id);
  // The turn waits for the offer under way, then finds the same definitions registered and sends
  // nothing. Without that wait there could be two requests.
  expect((await host.followUp(id)).sent("set_host_tools")).toHaveLength(1);
});

test("subagents start from the turn as it is, and their runs answer short", async () => {
  const asked: unknown[] = [];
  host = new TestEngine({ browser, extend: delegation(asked), connectorTools: () => ["mcp__notes_read"] });
  // A subagent can be given tools before any request has started them.
  expect(host.engine.subagentTools?.("resting")).toEqual(expect.arrayContaining(["read", "mcp__notes_read"]));
  const { id, child } = await host.start({ mode: "plan", scheduledRunId: "planned" });
  // The first record is the captured turn, since capturing comes before the prompt. The subagent's
  // run follows as the second.
  const turn = asked[0] as ParentTurnCapture;
  expect(turn).toMatchObject({ sessionId: id, turnId: "turn-1", mode: "plan", scheduledRunId: "planned" });
  // The capture keeps only what plan mode allows: read stays and write is dropped.
  expect([turn.tools.includes("read"), turn.tools.includes("write")]).toEqual([true, false]);
  // Now the list is that of the running child. It lacks the tools for delegation and session
  // context, and the notes tool, which this child was not given.
  expect(host.engine.subagentTools?.(id)).toEqual([...child.nativeTools, "browser_use"]);

  const args = { agent: "reviewer", assignment: "look" };
  // The inner stringify is the tool's text and the outer one its form inside the answer. The
  // quotes at both ends show that the text holds nothing else of the run.
  expect(textOf(await child.callHost("subagent_run", args))).toContain(
    JSON.stringify(JSON.stringify({ runId: "run", agent: "reviewer", status: "completed", result: "fine" })),
  );
  expect(asked[1]).toEqual([id, args, "turn-1"]);
  // An unknown name is answered too, so the child is not left waiting.
  expect(textOf(await child.callHost("no_such_tool", {}))).toContain("Unknown subagent host tool.");
});

const policy: SubagentChildPolicy = {
  runId: "run",
  parentSessionId: "parent",
  parentTurnId: "turn",
  systemPrompt: "You review.",
  tools: ["read", "ask", "browser_use"],
};
/**
 * The least that an engine for subagents needs from its parent: no memory, fresh work and an empty
 * family.
 */
const parent = { memory: () => null, work: newWork, family: new Set<never>() };

// Each row spoils one field of an otherwise fitting state, and the last column is a part of the
// error that must follow.
test.each<[string, JsonRecord, string]>([
  ["another model", { model: { provider: "default", id: "other" } }, "model is unavailable"],
  [
    "a tool more",
    { dumpTools: [{ name: "read" }, { name: "ask" }, { name: "bash" }] },
    "Expected: read, ask, browser_use. Available: read, ask, bash, browser_use.",
  ],
  ["no list of tools", { dumpTools: undefined }, "Available: unknown."],
  ["another effort", { thinkingLevel: "low" }, "reasoning effort"],
])("a subagent does not start with %s", async (_, state, reason) => {
  host = new TestEngine({ browser, parent });
  // Set up as the child starts, because the engine asks for the state before it sends the prompt.
  host.harness.onStart = (child) => {
    const names = ["read", "ask"].map((name) => ({ name }));
    const { id: sessionId, file: sessionFile } = child.conversation;
    // The row's state is spread last and so wins. An explicit undefined counts as well, which is
    // how the row without a list of tools removes dumpTools.
    child.answer("get_state", () => ({
      sessionId,
      sessionFile,
      dumpTools: names,
      thinkingLevel: "high",
      ...state,
    }));
  };
  // The policy asks for "high", which the default answer above reports, so only the row with "low"
  // differs in effort.
  await host.engine.start(host.turn({ subagentChild: { ...policy, thoughtLevel: "high" } }));
  await expect.poll(() => host.of("error")[0]?.message).toContain(reason);
  // The check comes before the prompt, so a child that does not fit its policy has been asked
  // nothing.
  expect(host.harness.last.sent("prompt")).toEqual([]);
});

test("a subagent drives the browser of its parent, and cannot close it", async () => {
  host = new TestEngine({ browser, parent });
  const { child } = await host.start({ subagentChild: policy });
  // A subagent gets the shared families and none of the top-level ones, such as session context or
  // delegation.
  expect(child.hostTools).toEqual(["ask_user_question", "browser_use"]);
  // The fake browser echoes its session id, so "parent" in the answer shows that the action went
  // to the parent's browser.
  expect(textOf(await child.callHost("browser_use", { action: "list_tabs" }))).toContain("parent");
  expect(textOf(await child.callHost("browser_use", { action: "release_session" }))).toContain(
    "cannot release",
  );
});

test("the browser asks before it changes a page, once for the same action", async () => {
  host = new TestEngine({ browser });
  const { id, child } = await host.start();
  // The target stays the same and the text varies, so a second card can only be due to the text.
  const fill = (text: string) => {
    const target = { ref: "e1", revision: 1 };
    return child.callHost("browser_use", { action: "fill", tabId: "1", target, text });
  };
  const asked = () => host.of("permission-asked").map(({ request }) => request);
  // Reading a page completes without a card.
  await child.callHost("browser_use", { action: "read_page", tabId: "1" });
  expect(asked()).toEqual([]);

  const first = fill("hello");
  await expect
    .poll(asked)
    .toMatchObject([{ tool: "browser_use", resources: ["1"], element: "Comment", site: "shop.example" }]);
  // "session" keeps the approval for later calls, unlike "once".
  await host.engine.replyPermission(id, asked()[0]?.id ?? "", "session");
  expect((await first).isError).toBeUndefined();
  // Nobody replies here, so a second card would leave this call pending and the test would time
  // out.
  expect((await fill("hello")).isError).toBeUndefined();

  // Another text is another action, and the approval of "hello" does not cover it.
  const second = fill("bye");
  await expect.poll(asked).toHaveLength(2);
  await host.engine.rejectPermission(id, asked()[1]?.id ?? "");
  expect(textOf(await second)).toContain("rejected or cancelled");
});

test("only a person lets an interrupted workflow repeat steps, in any mode", async () => {
  const asked: unknown[] = [];
  host = new TestEngine({ extend: delegation(asked) });
  // Bypass would let ordinary calls through unasked, so the card below shows that repeated steps
  // are an exception.
  const { id, child } = await host.start({ permissionMode: "bypass" });
  const reconciliation = [{ stepId: "fix", evidence: "nothing was written" }];
  const resumed = child.callHost("workflow_resume", { runId: "flow", reconciliation });
  await expect.poll(() => host.of("permission-asked")).toHaveLength(1);
  const { request } = host.of("permission-asked")[0] ?? {};
  expect(request).toMatchObject({
    resources: ["flow", "fix"],
    description: expect.stringContaining("duplicate"),
  });
  await host.engine.replyPermission(id, request?.id ?? "", "once");
  expect(textOf(await resumed)).toContain("flow");
  await child.callHost("workflow_resume", { runId: "flow" });
  // The first record is the captured turn and is skipped. The approved call passes true with epoch
  // 7, and the one without reconciliation passes false and no epoch, without a card.
  expect(asked.slice(1)).toEqual([
    [true, 7],
    [false, undefined],
  ]);
});

test("a list of many workflows does not fill the conversation", async () => {
  host = new TestEngine({ extend: delegation() });
  const { child } = await host.start({});
  const answer = textOf(await child.callHost("workflow_list", {}));
  // The last of the 100 names is there, so the list was shortened by leaving out the steps and not
  // by cutting it off.
  expect(answer).toContain("w99");
  expect(answer).not.toContain("Long.");
});

test("connectors answer the model, nothing runs unasked, and an app goes with its call", async () => {
  const app = { instanceId: "i", serverId: "s", toolName: "map", resourceUri: "ui://map" };
  const tool = {
    name: "mcp__maps_map",
    label: "Map",
    loadMode: "full" as const,
    description: "",
    parameters: {},
  };
  const unused = () => {
    throw new Error("Nobody opens the app.");
  };
  const connectors = {
    tools: [tool],
    // Echoes the arguments and adds a private field, which forModel has to take out again.
    execute: async (_name: string, args: JsonRecord) => ({ ...args, _meta: "private" }),
    forModel: ({ _meta, ...result }: JsonRecord) => ({
      content: [{ type: "text", text: JSON.stringify(result) }],
    }),
    apps: {
      createAppInstance: () => app,
      ...{ readAppResource: unused, callAppTool: unused, disposeAppInstance: unused },
    },
    dispose: () => {},
  };
  host = new TestEngine({ restrictConnectors: async () => connectors });
  writeFileSync(join(host.folder, "mcp.json"), "{}");
  const { id, child } = await host.start();
  // The approval section has no entry for the tool, so the call has to wait for a person.
  writeFileSync(join(host.folder, "config.yml"), "tools:\n  approval:\n");
  const unasked = child.callHost(tool.name, { place: "there" }, "0");
  await expect.poll(() => host.of("permission-asked")).toHaveLength(1);
  const [{ request } = { request: { id: "", description: "" } }] = host.of("permission-asked");
  expect(request.description).toContain("there");
  await host.engine.rejectPermission(id, request.id);
  expect(textOf(await unasked)).toContain("refused");

  // Written in the middle of the turn and in force for the next call, which is answered without
  // another card.
  writeFileSync(join(host.folder, "config.yml"), `tools:\n  approval:\n    "${tool.name}": prompt\n`);
  // The brace right after "here" shows that _meta was removed: with it, a comma would follow.
  expect(textOf(await child.callHost(tool.name, { place: "here" }, "1"))).toContain(
    '{\\"place\\":\\"here\\"}',
  );
  child.write({ type: "tool_execution_end", toolCallId: "1-of-model", toolName: tool.name, result: {} });
  // The app was remembered under the id of the second call and is attached when that call ends.
  // The refused call did not get as far as creating one.
  expect(host.of("tool-end")).toMatchObject([{ app }]);
});

test("an app's view calls no tool unasked once the person wants to be asked", async () => {
  const { signal } = new AbortController();
  const call = { serverId: "tasks", toolName: "add", modelToolName: "mcp__tasks_add", input: {}, signal };
  const apps = {
    // Leaves out the three arguments between the session and authorize, and returns the decision
    // instead of calling a tool.
    callAppTool: async (...[sessionId, , , , authorize]: Parameters<McpApps["callAppTool"]>) => ({
      isAllowed: await authorize({ ...call, sessionId }),
    }),
  } as unknown as McpApps;
  // The list of tools is empty, so the model is offered no connector tool, yet the view's calls
  // still find the apps.
  const connectors = { tools: [], execute: never, forModel: () => ({ content: [] }), apps, dispose() {} };
  host = new TestEngine({ mcpApps: true, restrictConnectors: async () => connectors });
  writeFileSync(join(host.folder, "mcp.json"), "{}");
  const { id } = await host.start({ permissionMode: "bypass" });
  const use = async () => host.engine.apps?.callTool(id, "app", "add", {}, "view", signal);
  expect(await use()).toEqual({ isAllowed: true });
  // The mode changes between two calls of the same view, so the decision has to be made at each
  // call.
  await host.engine.setModes?.(id, { mode: "build", permissionMode: "always-ask" });
  const asked = use();
  await expect.poll(() => host.of("permission-asked")).toHaveLength(1);
  await host.engine.rejectPermission(id, host.of("permission-asked")[0]?.request.id ?? "");
  expect(await asked).toEqual({ isAllowed: false });
});

test("a key that was allowed on one site is pressed on no other", async () => {
  let site = "shop.example";
  // Reads the variable at each call, so the test can move the page to another site while a card is
  // open.
  host = new TestEngine({ browser: { ...browser, siteOf: async () => site } });
  const { id, child } = await host.start();
  const press = () => child.callHost("browser_use", { action: "press_key", tabId: "1", key: "Enter" });
  const asked = () => host.of("permission-asked").map(({ request }) => request);
  const first = press();
  await expect.poll(asked).toMatchObject([{ site: "shop.example" }]);
  await host.engine.replyPermission(id, asked()[0]?.id ?? "", "session");
  expect((await first).isError).toBeUndefined();
  // Same key and same site, so the approval for the session covers it and no card appears.
  expect((await press()).isError).toBeUndefined();

  site = "bank.example";
  const second = press();
  // The card for bank.example must be open before the page moves, or the change would come too
  // early to test anything.
  await expect.poll(asked).toHaveLength(2);
  // The page leaves while the person reads the card.
  site = "mail.example";
  await host.engine.replyPermission(id, asked()[1]?.id ?? "", "once");
  // The site is compared again after the reply: approval was for bank.example, the page is on
  // mail.example, and the key is not pressed.
  expect(textOf(await second)).toContain("another site");
});
