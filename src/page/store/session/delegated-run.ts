import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { onePer } from "../one-per.ts";
import { type Item, namesOf, runToldBy, type Turn } from "./turn.ts";

interface Told {
  runs: { readonly value: ReadonlyMap<string, SubagentRun> };
  turns: { readonly value: readonly Turn[] };
}

/** Each run under all its names, the oldest first. */
const named = onePer((runs: ReadonlyMap<string, SubagentRun>) => {
  const byName = new Map<string, SubagentRun[]>();
  for (const run of runs.values()) {
    for (const name of namesOf(run)) {
      const alike = byName.get(name);
      if (alike) alike.push(run);
      else byName.set(name, [run]);
    }
  }
  return byName;
});

/** The subagent's run that an item of the conversation represents. */
export function runOf({ runs, turns }: Told, turn: Turn, item: Item): SubagentRun | undefined {
  const told = runToldBy(item);
  if (told === undefined) return undefined;
  const possible = named(runs.value).get(told) ?? [];
  if (possible.length < 2) return possible[0];
  // Several runs have the same task: take the last one of this turn.
  const begin = turn.request?.at ?? 0;
  const end = turns.value[turns.value.indexOf(turn) + 1]?.request?.at ?? Number.POSITIVE_INFINITY;
  return possible.findLast(({ createdAt }) => createdAt >= begin && createdAt < end) ?? possible.at(-1);
}
