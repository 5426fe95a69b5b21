const MANY_LINES = 200;

/** No newer function inserts text so that the browser can undo it. */
const typeText = (text: string) => document.execCommand("insertText", false, text);

/** Inserts text as if it were typed, so that the browser can undo it, unless it has very many lines. */
export function insertText(text: string): void {
  const field = document.activeElement;
  // The browser types line by line, and would hold the page up for minutes with thousands of them.
  if (field instanceof HTMLTextAreaElement && text.split("\n", MANY_LINES).length === MANY_LINES) {
    field.setRangeText(text, field.selectionStart, field.selectionEnd, "end");
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  } else typeText(text);
}

/**
 * Puts a text in place of the one in the field, as if it were typed: Ctrl+Z brings back what the person wrote. The
 * keyboard stays in a field in which the person is writing meanwhile.
 */
export function replaceText(field: HTMLTextAreaElement, text: string): void {
  const writing = document.activeElement;
  field.focus({ preventScroll: true });
  field.select();
  typeText(text);
  if (writing instanceof HTMLElement && writing !== document.body) writing.focus({ preventScroll: true });
}
