const OPEN = ":popover-open, dialog[open]";

/** The open surfaces above the page: menus, dialogs, the palette. */
export const openOverlays = () => [...document.querySelectorAll<HTMLElement>(OPEN)];

/** Whether an open surface overlaps this area. A native view is drawn above the page, so it has to be hidden then. */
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
