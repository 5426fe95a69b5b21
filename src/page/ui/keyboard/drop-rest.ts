/** Who pauses for this long has seen that the page is gone. */
const PAUSE_MS = 1000;

let typedAt = 0;

/**
 * Call this when a page or view of others leaves while the person types in it: what they go on typing, such as the rest
 * of a password, is dropped until they pause or press somewhere. It would become a request to the agent.
 */
export function dropRest(): void {
  typedAt = performance.now();
  window.addEventListener("keydown", drop, true);
  window.addEventListener("pointerdown", end, true);
}

function drop(event: KeyboardEvent): void {
  const now = performance.now();
  if (now - typedAt > PAUSE_MS) {
    end();
    return;
  }
  if (event.key.length > 1 && event.key !== "Enter") return;
  typedAt = now;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function end(): void {
  window.removeEventListener("keydown", drop, true);
  window.removeEventListener("pointerdown", end, true);
}
