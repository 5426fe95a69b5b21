import { useComputed } from "@preact/signals";
import { TURN_STEP_MS, turnClock } from "./clock.ts";

/** The state of a session as a shape: ring, diamond, cross, dot, hollow dot. */
export type MarkState = "runs" | "waits" | "failed" | "unseen" | "idle";

export function Mark({ state }: { state: MarkState }) {
  return state === "runs" ? <Ring /> : <i class={`mark ${state}`} aria-hidden="true" />;
}

/**
 * Turns in steps like a clock's hand. An animation would have the whole window drawn at every frame, and each letter
 * that one types would appear a frame later.
 */
function Ring() {
  const turned = useComputed(() => `--turned: ${(Math.floor(turnClock.value / TURN_STEP_MS) % 12) * 30}deg`);
  return <i class="mark runs" style={turned} aria-hidden="true" />;
}
