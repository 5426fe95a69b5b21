/*
 * Tests how a turn's items are divided into blocks, and which steps count as done, failed or
 * possibly changing files. The helpers build finished tools and answers, and blocks are compared
 * as short strings, so that an expected list reads like the timeline. Whether a turn is running is
 * set by hand, because that decides if its work may fold.
 */
import { expect, test } from "vitest";
import { type Item, newNote, newText, newTool, newTurn } from "../../../store/session/turn.ts";
import { isForReading } from "./steps/step-text.ts";
import { blocksOf, hasFailed, mayHaveChangedFiles, workDone } from "./work.ts";

/**
 * The path defaults to the name, so two calls with the same name touch one path; a third argument
 * lets different tools share a file.
 */
const tool = (name: string, isError = false, path = name) => {
  const item = newTool({ callId: name, name, args: { path } });
  item.result.value = { output: "", isError };
  return item;
};
const says = (text: string) => newText("answer", text, false);
/**
 * 42 characters repeated ten times give 420, above the 280 up to which an answer counts as a
 * remark.
 */
const report = "A long report that the person has to see. ".repeat(10);

/**
 * The number counts all items of a work block, so "folded 3" can stand for two tools and the
 * remark between them.
 */
const inShort = (items: Item[], isRunning: boolean) => {
  const turn = newTurn(null, items);
  turn.running.value = isRunning;
  return blocksOf(turn).map((block) =>
    block.kind === "work" ? `${block.isFolded ? "folded" : "open"} ${block.items.length}` : block.kind,
  );
};

test("work folds when the turn is over, and only remarks between two steps fold with it", () => {
  const items = [tool("read"), says("Now the tests."), tool("bash"), says("All pass.")];
  expect(inShort(items, true)).toEqual(["open 1", "answer", "open 1", "answer"]);
  expect(inShort(items, false)).toEqual(["folded 3", "answer"]);
  expect(inShort([tool("read"), tool("edit"), says(report), tool("todo"), says("Done.")], false)).toEqual([
    "folded 2",
    "answer",
    "open 1",
    "answer",
  ]);
  expect(inShort([tool("read"), tool("read"), newNote({ type: "cancelled" })], false)).toEqual([
    "folded 2",
    "note",
  ]);
});

test("a connector's view keeps its place when the turn is over, since the person may be writing in it", () => {
  const form = tool("form");
  const app = { instanceId: "1", serverId: "s", toolName: "form", resourceUri: "ui://form" };
  form.result.value = { output: "", isError: false, app };
  const items = [
    tool("read"),
    tool("read"),
    says("Here is the form."),
    form,
    tool("read"),
    says("Fill it in."),
  ];
  // A block with a single step never folds, so a block of its own is enough to keep the form open
  // in both states.
  for (const isRunning of [true, false]) {
    const turn = newTurn(null, items);
    turn.running.value = isRunning;
    expect(blocksOf(turn)).toContainEqual({ kind: "work", items: [form], isFolded: false, spanMs: null });
  }
});

test("the agent's last word stays in sight when the host adds one", () => {
  // The last argument marks the text as synthetic, so the search for the last answer passes over
  // it and finds the short one before.
  const added = newText("answer", "It stopped at the limit.", false, true);
  expect(inShort([tool("read"), says("It begins"), added], false)).toEqual(["open 1", "answer", "answer"]);
});

test("what the agent had told stays in sight when the result of a subagent sets it to work again", () => {
  const told = says("All pass.");
  // Without this mark the short text would count as a remark, and the result would be "folded 3"
  // and "answer".
  told.isFinal = true;
  expect(inShort([tool("read"), told, tool("read"), says("It agrees.")], false)).toEqual([
    ...["open 1", "answer", "open 1", "answer"],
  ]);
});

test("folded work says what was done, and counts a file once and no failure", () => {
  const names = ["read", "grep", "Glob", "edit", "write", "bash", "lsp"];
  const interrupted = ["write", "bash"].map((name) => newTool({ callId: "", name, args: { path: "d" } }));
  // The edit names the file that write already changed, so two files remain; the failed and the
  // unfinished calls add nothing.
  const others = [tool("edit", false, "write"), tool("write", true, "c"), tool("bash", true), ...interrupted];
  expect(workDone([...names.map((name) => tool(name)), ...others])).toEqual({
    reads: 1,
    searches: 2,
    edits: 2,
    commands: 1,
    others: 1,
  });
});

test("a failure stays in sight until the agent has run the command again, or changed the file after all", () => {
  const runs = (command: string, isError: boolean) => {
    const item = newTool({ callId: command, name: "bash", args: { command } });
    item.result.value = { output: "", isError };
    return item;
  };
  const [tests, edit, lint] = [runs("npm test", true), tool("edit", true, "a"), runs("npm run lint", true)];
  // The write to a makes up for the failed edit, since both are edits of one path; the edit of b
  // clears nothing.
  const turn = newTurn(null, [tests, edit, lint, tool("write", false, "a"), tool("edit", false, "b")]);
  const inSight = () => turn.items.value.filter((item) => hasFailed(item, turn));
  expect(inSight()).toEqual([tests, lint]);
  turn.items.value = [...turn.items.value, runs("npm test", false)];
  expect(inSight()).toEqual([lint]);
});

test.each([
  ["read", false, false],
  ["edit", false, true],
  ["edit", true, false],
  ["bash", true, true],
])("whether %s may have changed files when its failure is %s: %s", (name, isError, may) => {
  expect(mayHaveChangedFiles(tool(name, isError))).toBe(may);
});

test("who wants the steps expanded sees commands and answers, not the data of the workbench's own tools", () => {
  // Unlike the other steps here, this one is given no result, and is still expected to be for
  // reading.
  const asks = newTool({ callId: "q", name: "ask", args: { question: "Which one?" } });
  const steps = [tool("bash"), tool("whiteboard_apply"), tool("schedule_create"), asks];
  expect(steps.map(isForReading)).toEqual([true, false, false, true]);
});
