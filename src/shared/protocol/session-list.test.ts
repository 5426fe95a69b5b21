/*
 * Checks that listChange places few rows and that changedList rebuilds the new list from them,
 * reusing the old row objects for the rest.
 */
import { expect, test } from "vitest";
import type { SessionMeta } from "./agent-events.ts";
import { changedList, listChange } from "./session-list.ts";

const row = (id: string, more: Partial<SessionMeta> = {}): SessionMeta => ({
  ...{ id, cwd: "/shop", title: id, status: "idle", createdAt: 1, updatedAt: 1 },
  ...more,
});

const before = [row("a"), row("b", { formerIds: ["x"] }), row("c"), row("d", { pinned: true })];

// The number is the most rows that may be placed. Reversing four rows allows 3: d comes first and
// is kept, then c, b and a break the ascending order.
test.each([
  [
    "one is used",
    [row("c", { updatedAt: 2 }), row("a"), row("b", { formerIds: ["x"] }), row("d", { pinned: true })],
    1,
  ],
  ["one is new, one is gone", [row("a"), row("n"), row("c"), row("d", { pinned: true })], 1],
  ["a field goes, an id comes", [row("a"), row("b", { formerIds: ["x", "y"] }), row("c"), row("d")], 2],
  ["all turn round", before.toReversed(), 3],
  ["one is new above the same rows", [row("n"), ...before], 1],
  ["one is gone above the same rows", before.slice(1), 0],
  ["nothing is left", [], 0],
  ["nothing changes", structuredClone(before), 0],
])("only what changed travels: %s", (_, after, most) => {
  const change = listChange(before, after);
  expect(change.placed.length).toBeLessThanOrEqual(most);
  // Cloning gives placed rows a new identity, so the count below finds only rows kept from the old
  // list.
  const list = changedList(before, structuredClone(change));
  expect(list).toEqual(after);
  expect(list.filter((one) => before.includes(one))).toHaveLength(after.length - change.placed.length);
});
