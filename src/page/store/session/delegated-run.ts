import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { Session } from "./session.ts";
import { delegates, type Item, startedRun, type Turn } from "./turn.ts";

/** The subagent's run that an item of the conversation represents. */
export function runOf(
  { runs, turns }: Pick<Session, "runs" | "turns">,
  turn: Turn,
  item: Item,
): SubagentRun | undefined {
  if (item.kind === "run") return runs.value.get(item.runId);
  if (!delegates(item)) return undefined;
  const possible = [...runs.value.values()].filter((run) => startedRun(item, run));
  if (possible.length < 2) return possible[0];
  // Several runs have the same task: take the last one of this turn.
  const begin = turn.request?.at ?? 0;
  const end = turns.value[turns.value.indexOf(turn) + 1]?.request?.at ?? Number.POSITIVE_INFINITY;
  return possible.findLast(({ createdAt }) => createdAt >= begin && createdAt < end) ?? possible.at(-1);
}
