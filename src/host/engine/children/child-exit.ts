import type { HarnessChild } from "../../harness/child/harness-child.ts";
import { removeMemoryPrompt } from "../memory/project-memory-guard.ts";
import type { ChildRegistry } from "../state/child-registry.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { TurnControl } from "../state/turn-control.ts";

/** The exit of a child runs `childDied` before this returns. */
export function stopChild(children: ChildRegistry, child: HarnessChild): void {
  const record = children.of(child);
  if (record) removeMemoryPrompt(record.prepared, record.memory);
  child.kill();
}

/** Whatever ended the child: what was its own goes, and a turn that worked on it ends with the reason. */
export function childDied(
  needs: { children: ChildRegistry; table: SessionTable; control: Pick<TurnControl, "end"> },
  child: HarnessChild,
  reason: string,
): void {
  const { children, table, control } = needs;
  const record = children.drop(child);
  if (record) {
    removeMemoryPrompt(record.prepared, record.memory);
    record.connectors?.dispose();
  }
  for (const session of table.all()) {
    if (session.child !== child) continue;
    control.end(session, "error", reason);
    table.remove(session);
    table.takeStale(session.id);
  }
}
