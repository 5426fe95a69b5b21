/**
 * Lets only one read run at a time. All calls during a read lead to a single further one and settle with it, so they
 * see what happened before them.
 */
export function repeatedRead(readOnce: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined;
  let next: Promise<void> | undefined;
  const start = () => {
    next = undefined;
    running = readOnce().finally(() => {
      running = undefined;
    });
    return running;
  };
  return () => {
    next ??= running?.finally(start);
    return next ?? start();
  };
}

/** After a read that took long, as many times longer passes until the next one. */
const REST = 5;

/**
 * Reads in these intervals until the returned function is called, but rests longer when reading is much work: else the
 * window and the host would do little besides.
 */
export function readInIntervals(read: () => Promise<void>, everyMs: number): () => void {
  let restsUntil = 0;
  const timer = setInterval(() => {
    const began = performance.now();
    if (began < restsUntil) return;
    restsUntil = Number.POSITIVE_INFINITY;
    void read().finally(() => {
      const ended = performance.now();
      restsUntil = ended + REST * (ended - began);
    });
  }, everyMs);
  return () => clearInterval(timer);
}
