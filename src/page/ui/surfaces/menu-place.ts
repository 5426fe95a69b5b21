type Press = Pick<MouseEvent, "type" | "clientX" | "clientY"> & { readonly currentTarget: Element };

/** Where the system opens a menu: where a context menu was asked for, or below the button that shows it. */
export function menuPlace({ type, clientX, clientY, currentTarget }: Press): { x: number; y: number } {
  // The context-menu key gives no position.
  if (type === "contextmenu" && clientX > 0) return { x: clientX, y: clientY };
  const { left, bottom } = currentTarget.getBoundingClientRect();
  return { x: left, y: bottom };
}
