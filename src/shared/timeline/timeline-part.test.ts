/*
 * Checks which outputs are emptied once a history holds more text than the newest outputs may
 * take.
 */
import { expect, test } from "vitest";
import type { TimelineItem, TimelineTool } from "./timeline-item.ts";
import { partOfTimeline } from "./timeline-part.ts";

const tool = (callId: string, name: string, letters: number, more?: Partial<TimelineTool>): TimelineItem => ({
  kind: "tool",
  partId: callId,
  tool: { callId, name, args: {}, output: "x".repeat(letters), isError: false, ...more },
});

/**
 * Counted from the end, "new" and the second "again" leave 262144 - 260010 = 2134 characters, so
 * "run" overdraws the room. Before that, only "old" loses its output: the others are short,
 * failed, of another tool family, or share an id with a newer call.
 */
const entries: TimelineItem[] = [
  { kind: "user", text: "Yes", partId: "u", turnIndex: 0 },
  tool("old", "read", 5000),
  tool("again", "read", 5000),
  tool("short", "read", 10),
  tool("failed", "bash", 5000, { isError: true }),
  tool("plan", "todo", 5000),
  tool("run", "subagent_run", 5000),
  tool("again", "read", 10),
  tool("new", "bash", 260_000),
];

test("of a long history only the newest outputs travel, and those that tell more than their step shows", () => {
  const part = partOfTimeline({ entries }, "steps");
  const leftOut = part.entries.flatMap((item) => (item.kind === "tool" && item.tool.isLeftOut ? item : []));
  expect(leftOut.map(({ tool: { callId, output } }) => [callId, output])).toEqual([["old", ""]]);
  expect(part.entries.length).toBe(entries.length);
  expect(partOfTimeline({ entries }, ["old"]).entries).toEqual([entries[1]]);
});
