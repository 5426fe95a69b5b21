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
