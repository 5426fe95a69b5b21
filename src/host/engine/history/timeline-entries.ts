import type { McpAppInstance, TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { toTimeline } from "../../harness/history/timeline.ts";
import { shownTurn } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";

/** What the page shows of a conversation, from the messages of the harness and what is on record of its turns. */
export function timelineEntries(
  { turns }: Engine,
  sessionId: string,
  messages: readonly unknown[],
  apps?: ReadonlyMap<string, McpAppInstance>,
): TimelineItem[] {
  const records = turns.read(sessionId);
  const modes = new Map([...records].flatMap(([turn, { mode }]) => (mode ? [[turn, mode] as const] : [])));
  const displays = new Map(
    [...records].flatMap(([turn, { display }]) => (display === undefined ? [] : [[turn, display] as const])),
  );
  return toTimeline(messages, modes, displays, apps).map((item) =>
    item.kind === "user" ? { ...item, turnIndex: shownTurn(records, item.turnIndex) } : item,
  );
}
