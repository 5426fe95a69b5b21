import { type ReadonlySignal, signal } from "@preact/signals";

const said = signal("");

/** Tells a screen reader what has changed, when it has nothing else to say. */
export function announce(message: string): void {
  said.value = message;
}

export function Announcer({ message = said }: { message?: ReadonlySignal<string> }) {
  return (
    <div class="hidden-text" role="status" aria-live="polite">
      {message}
    </div>
  );
}
