import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";

const said = signal({ message: "", turn: 0 });

/** Makes screen readers announce a message. */
export function announce(message: string): void {
  said.value = { message, turn: said.peek().turn + 1 };
}

/** Announces a state and each change of it, for elements that also contain constantly changing text. */
export function useAnnounced(state: string): void {
  useEffect(() => {
    if (state) announce(state);
  }, [state]);
}

export function Announcer() {
  const { message, turn } = said.value;
  return (
    <div class="hidden-text" role="status" aria-live="polite">
      {/* A repeated message is only announced in a new element. */}
      <span key={turn}>{message}</span>
    </div>
  );
}
