/*
 * With a limit of 2, the third id is dropped and marks the ledger saturated, yet a stored id can
 * still be overwritten.
 */
import { expect, test } from "vitest";
import { FailClosedValueLedger } from "./closed-session-ledger.ts";

test("a full ledger says that it can't be trusted", () => {
  const ledger = new FailClosedValueLedger<number>(2);
  ledger.set("a", 1).set("b", 2).set("c", 3).set("a", 4);
  expect([ledger.size, ledger.saturated, ledger.get("a"), ledger.get("c")]).toEqual([2, true, 4, undefined]);
  ledger.clear();
  expect([ledger.size, ledger.saturated]).toEqual([0, false]);
});
