/** Who pauses for this long has seen that the page or field is gone. */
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
  const { key, ctrlKey, metaKey, altKey } = event;
  if (key.length > 1 && key !== "Enter") return;
  // Shortcuts go on working, except for pasting.
  if ((ctrlKey || metaKey) && !altKey && key !== "Enter" && key.toLowerCase() !== "v") return;
  typedAt = now;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function end(): void {
  window.removeEventListener("keydown", drop, true);
  window.removeEventListener("pointerdown", end, true);
}

/**
 * A field of the side panel can also vanish while the person types in it, such as the terminal when its program ends.
 * What leads on by itself, such as Enter in a form, is no such end.
 */
export function dropRestOfFields(): void {
  let field: Element | undefined;
  let at = 0;
  const forget = () => {
    field = undefined;
  };
  const follow = (event: KeyboardEvent) => {
    const { key, target, ctrlKey, metaKey, altKey } = event;
    if (["Shift", "AltGraph", "Dead"].includes(key)) return;
    if (key.length > 1 || ctrlKey || metaKey || altKey) return forget();
    const now = performance.now();
    if (field && !field.checkVisibility() && now - at < PAUSE_MS) {
      forget();
      dropRest();
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    field = target instanceof Element && target.matches(".panel :is(input, textarea)") ? target : undefined;
    at = now;
  };
  window.addEventListener("keydown", follow, true);
  window.addEventListener("pointerdown", forget, true);
}
