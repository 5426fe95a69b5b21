import { type ReadonlySignal, signal } from "@preact/signals";

/** The present time, updated only while something that shows it is rendered. */
function ticking(everyMs: number): ReadonlySignal<number> {
  let timer: ReturnType<typeof setInterval> | undefined;
  const time = signal(Date.now(), {
    watched() {
      // Later, since the component that begins to read it is just being rendered.
      queueMicrotask(() => {
        time.value = Date.now();
      });
      timer = setInterval(() => {
        time.value = Date.now();
      }, everyMs);
    },
    unwatched: () => clearInterval(timer),
  });
  return time;
}

export const secondClock = ticking(1000);
export const minuteClock = ticking(30_000);

export const TURN_STEP_MS = 333;
export const turnClock = ticking(TURN_STEP_MS);
