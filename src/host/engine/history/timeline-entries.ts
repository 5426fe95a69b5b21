import { localPreviewUrlFromChunks } from "../../../shared/terminal-output/local-preview-url.ts";
import type { McpAppInstance, TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { toTimeline } from "../../harness/history/timeline.ts";
import { shownTurn } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import { previewEligible } from "../stream/preview-command.ts";

/** The entries that a page shows of a conversation, from the harness's messages and the turns' records. */
export function timelineEntries(
  { turns, toolsWithViews }: Engine,
  sessionId: string,
  messages: readonly unknown[],
  apps?: ReadonlyMap<string, McpAppInstance>,
): TimelineItem[] {
  const records = turns.read(sessionId);
  const modes = new Map([...records].flatMap(([turn, { mode }]) => (mode ? [[turn, mode] as const] : [])));
  const displays = new Map(
    [...records].flatMap(([turn, { display }]) => (display === undefined ? [] : [[turn, display] as const])),
  );
  const views = apps && toolsWithViews?.();
  const refused = new Set([...records.values()].flatMap((record) => record.refused ?? []));
  // Another agent reading the conversation doesn't need the additional records.
  const pasts = apps && records;
  return toTimeline(messages, modes, displays, apps, pasts).map((item) => {
    if (item.kind === "user") return { ...item, turnIndex: shownTurn(records, item.turnIndex) };
    if (item.kind !== "tool") return item;
    const { tool } = item;
    const { callId, name, args, output = "", isError } = tool;
    const isGone = !tool.app && isError === false && views?.has(name);
    const preview = isError === false && previewEligible(name, args) && localPreviewUrlFromChunks([output]);
    return {
      ...item,
      tool: {
        ...tool,
        ...(isGone && { app: goneApp(name) }),
        ...(isError !== false && refused.has(callId) && { refused: true }),
        ...(preview && { previews: [preview] }),
      },
    };
  });
}

/** Stands for an app's view that ended with its agent, so that the page can say so. */
const goneApp = (toolName: string): McpAppInstance => ({
  instanceId: "",
  serverId: "",
  toolName,
  resourceUri: "",
});
