import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { Engine } from "../state/engine.ts";

/**
 * Gives a session's subagents to its new id. Those that were started from `end` on belong to removed requests and are
 * removed too.
 */
export function moveSubagents({ registry, subagents }: Engine, from: string, to: string, end: number): void {
  const failed = (error: unknown) =>
    log("subagents", "Could not hand on the subagents of a session:", errorMessage(error));
  try {
    const moved = subagents?.obtain().moveParent(from, to, end);
    moved?.catch(failed);
    const children = [...registry.readRegistry()].flatMap(([id, entry]) =>
      entry.subagent?.parentSessionId === from
        ? [[id, { ...entry, subagent: { ...entry.subagent, parentSessionId: to } }] as const]
        : [],
    );
    if (children.length > 0) registry.saveRegistry(Object.fromEntries(children));
  } catch (error) {
    failed(error);
  }
}
