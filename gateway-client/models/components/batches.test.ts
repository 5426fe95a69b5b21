/*
 * Pins the order in which feedback shapes are tried.
 */
import { expect, test } from "vitest";
import { BatchGetFeedbackResponse } from "./batches.ts";

test("feedback that was not found does not read as feedback without a rating", () => {
  // `b` lacks `error`, so only `Results2` fits it.
  const answer = { results: [{ id: "a", error: "not_found" }, { id: "b" }] };
  expect(BatchGetFeedbackResponse.read(answer)).toEqual({ ok: true, value: answer });
});
