/*
 * Feeds made-up agent events to a fresh counter until it refuses one, to pin which floods pass the
 * limit of 500,000,000.
 */
import { expect, test } from "vitest";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../shared/subagents/subagent-run.ts";
import { ToldElsewhere } from "./told-elsewhere.ts";

/** How many of these events are taken, if not all of so many. */
function taken(many: number, eventOf: (nth: number) => AgentEvent): number {
  const told = new ToldElsewhere();
  for (let nth = 0; nth < many; nth++) if (!told.note(eventOf(nth))) return nth;
  return many;
}

const runOf = (id: number, assignment: string): AgentEvent => ({
  type: "subagent-run",
  run: { id: `${id}`, assignment } as SubagentRun,
});

test("what is told in pieces or again and again only counts as it grows", () => {
  const words = (nth: number): AgentEvent => ({
    type: "assistant-delta",
    partId: `${nth % 5}`,
    text: "a few words more",
  });
  expect(taken(1_000_000, words)).toBe(1_000_000);
  // Counted each time, 6000 runs of 100,000 characters would come to 600 million; with five ids
  // repeated, only the first five add anything.
  const assignment = "x".repeat(100_000);
  expect(taken(6000, (nth) => runOf(nth % 5, assignment))).toBe(6000);
});

test("steps and runs without end are too much, however small", () => {
  const small = (nth: number): AgentEvent =>
    nth % 2 === 0 ? runOf(nth, "") : { type: "tool-start", callId: `${nth}`, name: "read", args: {} };
  // Each event has a new id and so costs over 1000, however short: 500,000 of them must pass the
  // limit.
  expect(taken(600_000, small)).toBeLessThan(500_000);
});
