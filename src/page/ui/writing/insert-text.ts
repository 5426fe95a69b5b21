/** Inserts text as if it were typed, so that the browser can undo it. No newer function does that. */
export const insertText = (text: string) => document.execCommand("insertText", false, text);
