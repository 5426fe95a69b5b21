import type { ReadonlySignal } from "@preact/signals";

/** Settles once the signal has a value that fits. */
export const until = <Value>(state: ReadonlySignal<Value>, fits: (value: Value) => boolean) =>
  new Promise<void>((done) => {
    if (fits(state.peek())) return done();
    const stop = state.subscribe((value) => {
      if (!fits(value)) return;
      stop();
      done();
    });
  });
