/*
 * Feeds checklists to planFromTodoOutput and compares each plan, written as "status text", with
 * the expected one; null means no plan.
 */
import { expect, test } from "vitest";
import { planFromTodoOutput } from "./todo-plan.ts";

const item = (text: string, mark = " ") => `- [${mark}] ${text}`;

// In "no total at all" a leading space and "doneness" keep both lines from counting as totals. In
// "too many" the 21st item is refused before its empty text could be skipped. Of the long texts,
// 121 characters become 119 and an ellipsis, which makes 120 again.
test.each<[string, string[], string[] | null]>([
  ["statuses", [item("a"), item("b", "x"), "Overall: 1/2 done."], ["pending a", "done b"]],
  ["a total that disagrees", [item("a"), item("b", "X"), "Overall: 2/2 done"], null],
  ["no total at all", [item("a"), " Overall: 9/9 done", "Overall: 9/9 doneness"], ["pending a"]],
  [
    "one step at a time is active",
    [item("a (in progress)"), item("b (in progress)"), item("c (in progress)", "x")],
    ["active a", "pending b", "done c"],
  ],
  [
    "the mark counts only at the end and as written",
    [item("a (IN PROGRESS)"), item("(in progress) b")],
    ["pending a (IN PROGRESS)", "pending (in progress) b"],
  ],
  ["nothing but a mark", [item("(in progress)")], null],
  ["indented, with carriage returns", ["  - [ ]  a \r", "\r"], ["pending a"]],
  ["other lines", ["* [ ] a", "-[ ] b", "- [ ]c", "- [ ] "], null],
  ["too many", [...Array(20).fill(item("a")), item("(in progress)")], null],
  [
    "long texts",
    [item("a".repeat(120)), item("b".repeat(121))],
    [`pending ${"a".repeat(120)}`, `pending ${"b".repeat(119)}…`],
  ],
])("%s", (_name, lines, expected) => {
  const steps = planFromTodoOutput(lines.join("\n"));
  expect(steps?.map(({ status, text }) => `${status} ${text}`) ?? null).toEqual(expected);
});
