/*
 * Checks how the per-turn records in a session's raw entry are read, extended, cut back and mapped
 * to message numbers. Each case passes plain objects and compares the result, without a registry
 * or files.
 */
import { expect, test } from "vitest";
import { MAX_TIMELINE_BYTES } from "./limits.ts";
import {
  harnessTurnIndex,
  rawBeforeTurn,
  rawWithCheckpoint,
  rawWithTurnMode,
  recordedTurnIndex,
  turnCheckpointsFromRaw,
  turnDisplayPromptsFromRaw,
  turnModesFromRaw,
  withoutTurnRecords,
} from "./turn-records.ts";

const entry = (raw: Record<string, unknown>) => ({ cwd: "/", title: "", createdAt: 0, updatedAt: 0, raw });
const commit = "a".repeat(40);

test("what is stored badly is passed over, and the next turn follows the last readable one", () => {
  // Only 0 and 1 survive: "01", "-1" and "1e3" are not canonical indexes, and "other" is no mode.
  const raw = {
    ompTurnModes: { 1: "plan", 0: "build", "01": "plan", "-1": "plan", "1e3": "plan", 3: "other" },
  };
  expect([...turnModesFromRaw(raw)]).toEqual([
    [0, "build"],
    [1, "plan"],
  ]);
  expect(recordedTurnIndex(entry(raw), undefined)).toBe(2);
  expect(recordedTurnIndex(entry({ ompTurnDisplayPrompts: { 4: "x" } }), undefined)).toBeUndefined();

  // One byte over the budget drops this record alone; the smaller ones after it still fit.
  const long = "x".repeat(MAX_TIMELINE_BYTES + 1);
  expect([
    ...turnDisplayPromptsFromRaw({ ompTurnDisplayPrompts: { 0: long, 1: null, 2: "short", 3: 7 } }),
  ]).toEqual([
    [1, null],
    [2, "short"],
  ]);
  // Turn 0 is dropped because capitals fail the commit pattern and it has no paths; turn 1 stays
  // for its one usable path.
  const checkpoints = {
    0: { commit: commit.toUpperCase(), paths: [] },
    1: { commit: "no", endCommit: commit, paths: ["a", "", 7] },
    2: { commit },
    3: "x",
  };
  expect([...turnCheckpointsFromRaw({ vorqTurnCheckpoints: checkpoints })]).toEqual([
    [1, { endCommit: commit, paths: ["a"] }],
    [2, { commit, paths: [] }],
  ]);
});

test("records of turns come and go together, and leave the rest alone", () => {
  let raw: Record<string, unknown> = { foreign: 1 };
  for (const index of [0, 1, 2]) {
    // Null records turn 1 as hidden, while undefined writes no display record.
    raw = rawWithTurnMode(raw, index, "build", index === 1 ? null : undefined);
    raw = rawWithCheckpoint(raw, index, { commit, paths: [] });
  }
  expect(rawBeforeTurn(raw, 1)).toEqual({
    foreign: 1,
    ompTurnModes: { 0: "build" },
    ompTurnDisplayPrompts: {},
    vorqTurnCheckpoints: { 0: { commit, paths: [] } },
  });
  expect(withoutTurnRecords(raw)).toEqual({ foreign: 1 });
  expect(rawWithTurnMode({}, 0, "plan")).not.toHaveProperty("ompTurnDisplayPrompts");
});

// In the last case, 1 passes hidden 0, 1 and 3 in turn and grows to 2, 3 and 4.
test.each([
  [[], 2, 2],
  [[2], 1, 1],
  [[2], 2, 3],
  [[0, 1, 3], 0, 2],
  [[0, 1, 3], 1, 4],
])("with %j hidden, the message shown as %i is number %i of the conversation", (hidden, shown, index) => {
  const raw = {
    ompTurnDisplayPrompts: Object.fromEntries([...hidden.map((at) => [at, null]), [9, "shown"]]),
  };
  expect(harnessTurnIndex(raw, shown)).toBe(index);
});
