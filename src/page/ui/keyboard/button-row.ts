/**
 * Makes the right and left arrow keys move along a row of buttons, so that nobody presses the button before "Deny" by
 * mistake.
 */
export function stepAlong(event: KeyboardEvent): void {
  const by = event.key === "ArrowRight" ? 1 : event.key === "ArrowLeft" ? -1 : 0;
  const button = event.target;
  if (by === 0 || !(button instanceof HTMLButtonElement) || event.altKey || event.ctrlKey || event.metaKey)
    return;
  const row = [...(button.parentElement?.querySelectorAll<HTMLElement>(":scope > button:enabled") ?? [])];
  event.preventDefault();
  row[row.indexOf(button) + by]?.focus();
}
