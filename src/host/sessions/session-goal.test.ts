/*
 * Checks the goal and handoff parsers from both sides: a valid value comes back in its normal
 * form, and a value with one broken rule gives undefined. Small builders supply a valid base, so
 * that a case names just the part it changes.
 */
import { describe, expect, test } from "vitest";
import { parseSessionGoal, sameGoal } from "./session-goal.ts";
import { openHandoffItems, parseSessionHandoff } from "./session-handoff.ts";

describe("goal", () => {
  const run = { outcome: "passed", ranAt: 1, durationMs: 2 };
  const goal = (fields: object = {}) => ({ version: 1, objective: "ship", status: "active", ...fields });
  const verified = (lastRun: object) => goal({ verification: { command: "make", lastRun } });

  test("is kept in its own form", () => {
    // The objective keeps its leading spaces and gets plain line breaks, while the command loses
    // its outer spaces.
    const given = goal({ objective: "  a\r\nb", verification: { command: " make ", lastRun: run } });
    const parsed = parseSessionGoal(given);
    expect(parsed).toEqual(goal({ objective: "  a\nb", verification: { command: "make", lastRun: run } }));
    expect(parsed && sameGoal(parsed, structuredClone(parsed))).toBe(true);
    // A `verification` key holding undefined counts as absent and doesn't spoil the goal.
    expect(parseSessionGoal(goal({ verification: undefined }))).toEqual(goal());
  });

  // An unknown key is refused even when its value is undefined. The numbers lie just outside their
  // ranges, such as 4001 code points where 4000 are allowed.
  test.each([
    goal({ more: undefined }),
    goal({ version: 2 }),
    goal({ status: "done" }),
    goal({ objective: "x".repeat(4001) }),
    goal({ verification: { command: "a\nb" } }),
    goal({ verification: { command: "x".repeat(501) } }),
    verified({ ...run, ranAt: 2 ** 53 }),
    verified({ ...run, durationMs: 1.5 }),
    verified({ ...run, exitCode: 2 ** 31 }),
  ])("is none when any part is doubtful (%#)", (value) => expect(parseSessionGoal(value)).toBeUndefined());
});

describe("handoff", () => {
  const items = (count: number, state = "open") =>
    Array.from({ length: count }, (_, index) => ({ text: `item ${index}`, state }));
  const handoff = (list: unknown) => parseSessionHandoff({ version: 1, items: list });

  test("keeps its items in order", () => {
    // One open and 19 done items make 20, the largest list that is accepted.
    const parsed = handoff([{ text: " a ", state: "open" }, ...items(19, "done")]);
    expect(openHandoffItems(parsed)).toEqual([{ text: "a", state: "open" }]);
    expect(openHandoffItems(undefined)).toEqual([]);
  });

  test.each([
    [items(21, "done")],
    [items(6)],
    [
      [
        { text: "a", state: "open" },
        { text: "a ", state: "done" },
      ],
    ],
    [[{ text: "a", state: "open", more: 1 }]],
    [[{ text: "x".repeat(201), state: "open" }]],
    [[]],
  ])("is none when any item is doubtful (%#)", (list) => expect(handoff(list)).toBeUndefined());
});
