import { signal, useComputed } from "@preact/signals";
import { TURN_STEP_MS, turnClock } from "./clock.ts";

/** The state of a session as a shape: ring, diamond, cross, dot, hollow dot. */
export type MarkState = "runs" | "waits" | "failed" | "unseen" | "idle";

export function Mark({ state }: { state: MarkState }) {
  return state === "runs" ? <Ring /> : <i class={`mark ${state}`} aria-hidden="true" />;
}

/** Rings stand still while nobody works in the window. */
const turns = signal(true);
export const turnMarks = (areTurning: boolean) => {
  turns.value = areTurning;
};

/** An animation would have the whole window drawn at every frame, and each letter that one types would wait for it. */
function Ring() {
  const turned = useComputed(() => {
    const time = turns.value ? turnClock.value : turnClock.peek();
    return `--turned: ${(Math.floor(time / TURN_STEP_MS) % 6) * 60}deg`;
  });
  return <i class="mark runs" style={turned} aria-hidden="true" />;
}
