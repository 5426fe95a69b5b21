const OPEN = ":popover-open, dialog[open]";

/** The surfaces that float above the page now: menus, dialogs, the palette. */
export const openOverlays = () => [...document.querySelectorAll<HTMLElement>(OPEN)];

/** A native view lies above the page and has to make room for whatever floats over its place. */
export function isCovered(place: DOMRect): boolean {
  return openOverlays().some((overlay) => {
    const { left, right, top, bottom } = overlay.getBoundingClientRect();
    return left < place.right && right > place.left && top < place.bottom && bottom > place.top;
  });
}

export function onOverlaysChange(listener: () => void): () => void {
  document.addEventListener("toggle", listener, true);
  return () => document.removeEventListener("toggle", listener, true);
}
