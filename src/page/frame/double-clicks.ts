const CONTROL = "button, a, input, label, [role=option]";

/**
 * The second click of a double-click is meant for what got the first. A list may have moved meanwhile, or a dialog may
 * have opened or closed, so that it would hit something else.
 */
export function guardDoubleClicks(): void {
  let first: Element | null = null;
  let isStray = false;
  const onPress = ({ detail, target }: MouseEvent) => {
    const control = target instanceof Element ? target.closest(CONTROL) : null;
    isStray = detail === 2 && control !== first;
    if (detail === 1) first = control;
  };
  const onClick = (event: MouseEvent) => {
    if (!isStray || event.detail !== 2) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener("mousedown", onPress, true);
  document.addEventListener("click", onClick, true);
}
