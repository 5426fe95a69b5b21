/*
 * Checks which run an item of a turn stands for when four runs share the same agent and task.
 */
import { signal } from "@preact/signals";
import { expect, test } from "vitest";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { runOf } from "./delegated-run.ts";
import { newTool, newTurn } from "./turn.ts";

test("work that is handed on twice in the same words is told apart", () => {
  const args = { agent: "reader", assignment: "Look" };
  const call = (answer?: string, isError = false) => {
    const item = newTool({ callId: "", name: "subagent_run", args });
    if (answer) item.result.value = { output: answer, isError };
    return item;
  };
  const turns = [10, 20].map((at, turnIndex) => newTurn({ text: "", turnIndex, at }));
  const runs = ["a", "b", "c", "d"].map((id, index) => {
    // The runs begin at 11, 16, 21 and 26.
    const [assignment, createdAt] = [args.assignment, 11 + 5 * index];
    return [id, { id, assignment, createdAt, definition: { name: "reader" } } as SubagentRun] as const;
  });
  const session = { runs: signal(new Map(runs)), turns: signal(turns) };
  // The first turn lasts from 10 until 20, so its last run is b, at 16; the second has no end,
  // which gives d.
  expect(turns.map((turn) => runOf(session, turn, call())?.id)).toEqual(["b", "d"]);
  const [turn = newTurn(null)] = turns;
  // An answer with a run id decides alone: c began at 21, after this turn.
  expect(runOf(session, turn, call('{"runId":"c","agent":"reader"}'))?.id).toBe("c");
  expect(runOf(session, turn, call("Subagent 'reader' is disabled.", true))).toBeUndefined();
});
