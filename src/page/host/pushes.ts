/** Gathers what arrives and hands it on once a frame: the sender waits for the page, so taking must cost nothing. */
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
    /** Hands on at once what has arrived so far. */
    settle,
  };
}

/** At the next frame, or soon when there are none because the page is hidden. */
export function nextFrame(run: () => void): void {
  const once = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    run();
  };
  const frame = requestAnimationFrame(once);
  const timer = setTimeout(once, 250);
}
