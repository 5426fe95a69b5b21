/*
 * Plays a run, an unreadable budget and a pushed null through the workbench, and checks that only
 * the push clears the summary.
 */
import { expect, test, vi } from "vitest";
import { done, openWorkbench, running } from "../workbench.fixture.ts";

test("the budget follows the runs, stays in sight when it can't be read, and leaves with its account", async () => {
  const known = { budgets: [], currency: "BRL", primary: null };
  let answer: typeof known | null = known;
  const { budget, send, vorq } = openWorkbench({ "app/budgets/list": () => ({ summary: answer }) });
  await send("s1", running, ...done);
  await vi.waitFor(() => expect(budget.summary.value).toEqual(known));
  // From here each read gets null, which read() answers by keeping the summary it holds.
  answer = null;
  await budget.read();
  expect(budget.summary.value).toEqual(known);
  vorq.play.push({ kind: "budgets-changed", summary: null });
  await vi.waitFor(() => expect(budget.summary.value).toBeNull());
});
