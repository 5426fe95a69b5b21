/** Inserts text as if it were typed, so that the browser can undo it. No newer function does that. */
export const insertText = (text: string) => document.execCommand("insertText", false, text);

/**
 * Puts a text in place of the one in the field, as if it were typed: Ctrl+Z brings back what the person wrote. The
 * keyboard stays in a field in which the person is writing meanwhile.
 */
export function replaceText(field: HTMLTextAreaElement, text: string): void {
  const writing = document.activeElement;
  field.focus({ preventScroll: true });
  field.select();
  insertText(text);
  if (writing instanceof HTMLElement && writing !== document.body) writing.focus({ preventScroll: true });
}
