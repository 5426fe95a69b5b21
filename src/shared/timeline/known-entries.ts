import { asNumber, asRecord, asString } from "../text/json-values.ts";
import type { TimelineItem } from "./timeline-item.ts";

/**
 * Names the beginning of a conversation that somebody already has, so that only what follows is sent: the number of its
 * entries, and the last of them, which is a call.
 */
export interface KnownEntries {
  count: number;
  callId: string;
}

/** The entries that stay as they are while the agent goes on: those up to a call before which all have ended. */
export function settledEntries(entries: readonly TimelineItem[]): KnownEntries | undefined {
  let known: KnownEntries | undefined;
  for (const [index, entry] of entries.entries()) {
    if (entry.kind !== "tool") continue;
    if (entry.tool.output === undefined) break;
    known = { count: index + 1, callId: entry.tool.callId };
  }
  return known;
}

export function readKnownEntries(value: unknown): KnownEntries | undefined {
  const { count, callId } = asRecord(value) ?? {};
  const known = { count: asNumber(count), callId: asString(callId) };
  return known.count === null || known.callId === null ? undefined : (known as KnownEntries);
}

/** How many entries need not be sent to somebody who has these; 0 when the conversation no longer begins with them. */
export function countKnown(entries: readonly TimelineItem[], known: KnownEntries | undefined): number {
  const last = known && entries[known.count - 1];
  return last?.kind === "tool" && last.tool.callId === known?.callId ? known.count : 0;
}
