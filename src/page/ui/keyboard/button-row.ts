/** Right and Left go along a row of buttons: whoever goes on to "Deny" by them must not press what stands before it. */
export function stepAlong(event: KeyboardEvent): void {
  const by = event.key === "ArrowRight" ? 1 : event.key === "ArrowLeft" ? -1 : 0;
  const button = event.target;
  if (by === 0 || !(button instanceof HTMLButtonElement) || event.altKey || event.ctrlKey || event.metaKey)
    return;
  const row = [...(button.parentElement?.querySelectorAll<HTMLElement>(":scope > button:enabled") ?? [])];
  event.preventDefault();
  row[row.indexOf(button) + by]?.focus();
}
