import { signal, useComputed } from "@preact/signals";
import { TURN_STEP_MS, turnClock } from "./clock.ts";

/** The state of a session, shown as a ring, diamond, cross, dot or hollow dot. */
export type MarkState = "runs" | "waits" | "failed" | "unseen" | "idle";

export function Mark({ state }: { state: MarkState }) {
  return state === "runs" ? <Ring /> : <i class={`mark ${state}`} aria-hidden="true" />;
}

/** Rings only turn while the window is used. */
const turns = signal(true);
export const turnMarks = (areTurning: boolean) => {
  turns.value = areTurning;
};

/** Turns in steps: a CSS animation would paint the whole window in every frame and delay typing. */
function Ring() {
  const turned = useComputed(() => {
    const time = turns.value ? turnClock.value : turnClock.peek();
    return `--turned: ${(Math.floor(time / TURN_STEP_MS) % 6) * 60}deg`;
  });
  return <i class="mark runs" style={turned} aria-hidden="true" />;
}
