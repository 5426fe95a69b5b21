import { toolFamily } from "../activity-texts/tool-texts.ts";
import type { SessionTimeline } from "../protocol/agent-events.ts";
import type { TimelineItem } from "./timeline-item.ts";

/**
 * What is wanted of a history: "steps" for all of it without the long outputs of older steps, or the ids of calls for
 * those calls alone, with their outputs.
 */
export type TimelinePart = "steps" | readonly string[];

/** So many characters of the newest outputs stay in a part without the older ones. */
const NEWEST_OUTPUTS = 262_144;
/** Leaving out a shorter output saves nothing. */
const SHORT_OUTPUT = 1000;
/** The outputs of these tools are only shown in their own steps; others also tell what runs, plans or apps show. */
const LONG_FAMILIES: readonly string[] = ["shell", "read", "grep", "glob", "list", "webfetch", "websearch"];

/** Undefined for the whole history, which is also what a peer gets that asks for something unknown. */
export function readTimelinePart(value: unknown): TimelinePart | undefined {
  const isCalls = Array.isArray(value) && value.every((id) => typeof id === "string");
  return value === "steps" || isCalls ? (value as TimelinePart) : undefined;
}

export function partOfTimeline(timeline: SessionTimeline, part: TimelinePart | undefined): SessionTimeline {
  if (part === undefined) return timeline;
  if (part === "steps") return { ...timeline, entries: withoutOldOutputs(timeline.entries) };
  const wanted = new Set(part);
  const isWanted = (item: TimelineItem) => item.kind === "tool" && wanted.has(item.tool.callId);
  return { ...timeline, entries: timeline.entries.filter(isWanted) };
}

function withoutOldOutputs(entries: readonly TimelineItem[]): TimelineItem[] {
  let room = NEWEST_OUTPUTS;
  /** Some servers use the same ids again in each answer: asking for one brings the newest output. */
  const newerCalls = new Set([""]);
  return entries
    .toReversed()
    .map((item) => {
      if (item.kind !== "tool") return item;
      const { callId, name, output = "", isError, app } = item.tool;
      room -= output.length;
      // A failed step stays in sight, and its output says why.
      const isShownLater =
        !newerCalls.has(callId) && !isError && !app && LONG_FAMILIES.includes(toolFamily(name));
      newerCalls.add(callId);
      if (room >= 0 || output.length < SHORT_OUTPUT || !isShownLater) return item;
      return { ...item, tool: { ...item.tool, output: "", isLeftOut: true as const } };
    })
    .reverse();
}
