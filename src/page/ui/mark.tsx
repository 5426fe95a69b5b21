/** The state of a session as a shape: ring, diamond, cross, dot, hollow dot. */
export type MarkState = "runs" | "waits" | "failed" | "unseen" | "idle";

export function Mark({ state }: { state: MarkState }) {
  return <i class={`mark ${state}`} aria-hidden="true" />;
}
