/** Collects messages and delivers them once per frame, since the sender waits until the page has taken each. */
export function gather<T>(apply: (arrived: readonly T[]) => void, afterFrame: (run: () => void) => void) {
  let waiting: T[] = [];
  const settle = () => {
    const arrived = waiting;
    waiting = [];
    if (arrived.length > 0) apply(arrived);
  };
  return {
    take(item: T) {
      waiting.push(item);
      if (waiting.length === 1) afterFrame(settle);
    },
    /** Delivers at once what has arrived so far. */
    settle,
  };
}

/** Runs in the next frame, or soon when the page is hidden and has no frames. */
export function nextFrame(run: () => void): void {
  const once = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    run();
  };
  const frame = requestAnimationFrame(once);
  const timer = setTimeout(once, 250);
}
