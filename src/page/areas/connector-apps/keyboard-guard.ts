/** For five seconds after each click or key in a view, the browser lets it take the keyboard by itself. */
const REST_MS = 6000;
/** A harmless view may do so too, such as a search that goes back to its field when the results are there. */
const MOST_TAKEN = 2;

/**
 * Gives the keyboard back when a view takes it from a person who went on to write elsewhere. Until those seconds are
 * over, the view rests: the element around it gets the pointer's events, so no click can have led into it. It wakes
 * when the pointer comes to it, or with the Tab key. `refuse` is called for a view that doesn't stop.
 */
export function guardKeyboard(view: HTMLIFrameElement, refuse: () => void): () => void {
  let isInside = false;
  let rests = false;
  let taken = 0;
  let last: EventTarget | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const setRest = (wanted: boolean) => {
    rests = wanted;
    view.style.pointerEvents = wanted ? "none" : "";
    clearTimeout(timer);
    if (wanted) timer = setTimeout(setRest, REST_MS, false);
  };
  const stop = new AbortController();
  const on = (target: EventTarget | null, name: string, listener: (event: Event) => void) =>
    target?.addEventListener(name, listener, { signal: stop.signal });
  on(view.parentElement, "pointermove", () => setRest(false));
  on(document, "keydown", (event) => (event as KeyboardEvent).key === "Tab" && setRest(false));
  on(document, "focusout", ({ target }) => {
    last = target;
  });
  // The window loses the focus to a frame, and gets it back from there.
  on(window, "blur", () => {
    if (document.activeElement !== view) return;
    isInside = !rests;
    if (isInside) return;
    const writing = last;
    // The browser is still moving the focus.
    setTimeout(() => writing instanceof HTMLElement && writing.focus());
    taken += 1;
    if (taken > MOST_TAKEN) refuse();
  });
  on(window, "focus", () => {
    if (!isInside || document.activeElement === view) return;
    isInside = false;
    setRest(true);
  });
  return () => {
    stop.abort();
    clearTimeout(timer);
  };
}
