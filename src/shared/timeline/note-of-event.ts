/*
 * Turns errors and ended compactions into notes for the timeline; any other event, and a
 * compaction that has only started, gives undefined.
 */
import type { AgentEvent } from "../protocol/agent-events.ts";
import type { TimelineNote } from "./timeline-item.ts";

/** The conversation's note for an event, if it has one. */
export function noteOfEvent(event: AgentEvent): TimelineNote | undefined {
  if (event.type === "error") return { type: "error", message: event.message };
  if (event.type !== "compaction" || event.phase === "started") return undefined;
  if (event.phase === "failed") return { type: "compaction-failed", message: event.message ?? "" };
  const { tokensBefore: before, tokensAfter: after } = event;
  // An unknown count leaves its member out, while a count of 0 stays.
  return {
    type: "compacted",
    ...(before !== undefined && { before }),
    ...(after !== undefined && { after }),
  };
}
