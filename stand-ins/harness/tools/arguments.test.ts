/*
 * Checks that arguments as models tend to write them are either understood or refused with a text
 * that names the fault. Since argumentFault corrects the arguments in place, the order counts: a
 * test first lets it check an object and then hands the same object to the code that uses it, such
 * as parseBrowserAction or questionFromTool. The schemas are mostly those of the real tools, so a
 * schema and its reader must agree. The table at the end uses small schemas of its own and looks
 * at the corrected value instead of the returned text.
 */
import { expect, test, vi } from "vitest";
import { BROWSER_HOST_TOOL } from "../../../src/host/tools/browser.ts";
import { parseBrowserAction } from "../../../src/host/tools/browser-action.ts";
import { executeSubagentTool, subagentHostTools } from "../../../src/host/tools/delegation/subagents.ts";
import { ASK_USER_QUESTION_HOST_TOOL, questionFromTool } from "../../../src/host/tools/question.ts";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { planFromTodoOutput } from "../../../src/shared/todo-plan/todo-plan.ts";
import { textOf } from "../conversation/records.ts";
import { argumentFault } from "./arguments.ts";
import { NATIVE_TOOLS } from "./native-tools.ts";
import { writePlan } from "./todo.ts";

test("a time limit in milliseconds is refused, since the command could block the agent for hours", () => {
  const { parameters = {} } = NATIVE_TOOLS.find(({ name }) => name === "bash") ?? {};
  // The message for a value above its maximum ends with the parameter's description, and the word
  // "seconds" can only come from there.
  expect(argumentFault(parameters, { command: "npm test", timeout: 120_000 })).toMatch(/seconds/i);
  expect(argumentFault(parameters, { command: "npm test", timeout: 3600 })).toBeUndefined();
});

test("a plan that the person wouldn't see, since it is too long, is refused", () => {
  const { parameters = {} } = NATIVE_TOOLS.find(({ name }) => name === "todo") ?? {};
  const plan = (length: number) => ({
    items: Array.from({ length }, (_, index) => ({ text: `Step ${index}` })),
  });
  const fits = (length: number) => argumentFault(parameters, plan(length)) === undefined;
  const isShown = (length: number) => planFromTodoOutput(textOf(writePlan(plan(length)).content)) !== null;
  // Compares the two answers instead of naming a limit, so at 20 and 21 items the schema must
  // accept just those plans that planFromTodoOutput shows.
  expect([20, 21].map(fits)).toEqual([20, 21].map(isShown));
});

test("lists and truth values that a model writes as texts are understood", () => {
  const { parameters = {} } = NATIVE_TOOLS.find(({ name }) => name === "todo") ?? {};
  const args = { items: '[{"text":"One.","status":"done"},{"text":"Two.","id":"2"}]' };
  expect(argumentFault(parameters, args)).toBeUndefined();
  // The text was parsed and the list put in its place, so the caller's own object now holds an
  // array.
  expect(args.items).toMatchObject([{ text: "One.", status: "done" }, { text: "Two." }]);
  expect(argumentFault(parameters, { items: "One." })).toMatch(/array/);
  expect(argumentFault(parameters, { items: [{ text: "One.", status: "completed" }] })).toMatch(
    /items\[0\]\.status.*pending, active, done/,
  );
});

/**
 * Number() makes 0 of each of these values, even of null and []. That is how valueFault recognises
 * an unused argument, which it deletes if the value breaks the schema.
 */
const unused = { url: "", text: null, values: [], checked: null, width: 0 };
test.each<[string, JsonRecord]>([
  ["unused arguments", { ...unused, action: "read_page", tabId: "1" }],
  ["an object as a text", { action: "click", tabId: "1", target: '{"ref":"e1","revision":2}' }],
  ["a number as a text", { action: "fill", tabId: "1", target: { ref: "e1", revision: "2" }, text: "" }],
])("the browser understands %s", (_, args) => {
  expect(argumentFault(BROWSER_HOST_TOOL.parameters, args)).toBeUndefined();
  expect(parseBrowserAction(args, "session")).toMatchObject({ tabId: "1" });
});

test("a model's question reaches the person, or the model learns what is wrong with it", () => {
  const { parameters } = ASK_USER_QUESTION_HOST_TOOL;
  const questions = JSON.stringify([{ question: "Which?", header: null, options: [{ label: "A" }] }]);
  const args = { questions };
  expect(argumentFault(parameters, args)).toBeUndefined();
  expect(questionFromTool(args, { id: "1", sessionID: "1" }).questions).toHaveLength(1);
  // These are 33 characters, three above the limit that the message must name.
  const header = "Longer than thirty characters are";
  expect(argumentFault(parameters, { questions: [{ question: "Which?", header }] })).toMatch(/header.*30/);
});

test("a subagent gets its assignment, also when the model leaves its context blank", async () => {
  const run = vi.fn();
  const role = { name: "test", description: "", enabled: true, effective: true, source: { scope: "user" } };
  const [tool] = subagentHostTools([role]).filter(({ name }) => name === "subagent_run");
  const args = { agent: role.name, assignment: "Look.", context: "" };
  expect(argumentFault(tool?.parameters ?? {}, args)).toBeUndefined();
  await executeSubagentTool("subagent_run", args, { run } as never, new AbortController().signal);
  expect(run).toHaveBeenCalled();
});

const counted = { type: "integer", minimum: 1 };
// Null becomes NaN in limitFault, and NaN < 1 is false, so null passes a minimum. A 0 below the
// minimum is deleted from an object but stays in a list, where the other entries would move up.
test.each<[string, JsonRecord, unknown, unknown]>([
  ["null where it may be null", { anyOf: [counted, { type: "null" }] }, null, null],
  ["null beside a limit", { type: ["integer", "null"], minimum: 1 }, null, null],
  ["0 beside words", { anyOf: [{ type: "string", enum: ["auto"] }, { type: "integer" }] }, 0, 0],
  ["all of a list", { type: "array", items: counted }, [0, 2], [0, 2]],
  ["a text that reads like a number", { type: "string" }, "5", "5"],
  ["whatever it doesn't describe", {}, "{}", "{}"],
  ["nothing for an unused limit", counted, 0, undefined],
])("a connector gets %s", (_, schema, written, got) => {
  const args = { value: written };
  // The returned fault is ignored on purpose: [0, 2] does produce one, but must keep both entries.
  argumentFault({ properties: { value: schema } }, args as JsonRecord);
  expect(args.value).toEqual(got);
});
