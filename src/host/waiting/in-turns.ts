import { setImmediate as nextTurn } from "node:timers/promises";

/** How long a loop may keep all other work waiting. */
const AT_ONCE_MS = 15;

/**
 * For a loop that looks at many files: awaited at each of them, the answer lets the host do other work from time to
 * time. It goes by the clock, since one file takes microseconds here and a thousand times longer on a network drive.
 */
export function inTurns(): () => Promise<void> | undefined {
  let until = performance.now() + AT_ONCE_MS;
  const pause = async () => {
    await nextTurn();
    until = performance.now() + AT_ONCE_MS;
  };
  return () => (performance.now() < until ? undefined : pause());
}

/** Like `all.map(look)`, with other work in between. */
export async function mapInTurns<One, Seen>(all: readonly One[], look: (one: One) => Seen): Promise<Seen[]> {
  const takeTurns = inTurns();
  const seen: Seen[] = [];
  for (const one of all) {
    await takeTurns();
    seen.push(look(one));
  }
  return seen;
}

/** Like `all.filter(test)`, with other work in between. */
export async function filterInTurns<One>(all: readonly One[], test: (one: One) => boolean): Promise<One[]> {
  const passed = await mapInTurns(all, test);
  return all.filter((_, index) => passed[index]);
}
