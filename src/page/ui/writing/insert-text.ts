/** As if it were typed: so the browser's own undo takes it back. No newer call does that. */
export const insertText = (text: string) => document.execCommand("insertText", false, text);
