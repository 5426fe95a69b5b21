import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

/**
 * The permissions given for the session. A subagent shares those of its parent's session, which is the one that the
 * person sees.
 */
export function grantsOf({ table, family }: Engine, id: string, subagent: LiveSession["subagentChild"]) {
  const parent = subagent && [...family].find((engine) => engine.table.knows(subagent.parentSessionId));
  return subagent && parent ? parent.table.grants(subagent.parentSessionId) : table.grants(id);
}
