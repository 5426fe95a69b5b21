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
