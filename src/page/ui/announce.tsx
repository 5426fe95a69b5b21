import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";

const said = signal({ message: "", turn: 0 });

/** Tells a screen reader what has changed, when it has nothing else to say. */
export function announce(message: string): void {
  said.value = { message, turn: said.peek().turn + 1 };
}

/** Says what a place shows, and each change of it: for one that also shows what changes all the time. */
export function useAnnounced(state: string): void {
  useEffect(() => {
    if (state) announce(state);
  }, [state]);
}

export function Announcer() {
  const { message, turn } = said.value;
  return (
    <div class="hidden-text" role="status" aria-live="polite">
      {/* The same words a second time are news only in a new element. */}
      <span key={turn}>{message}</span>
    </div>
  );
}
