/** The path on a single line, even if it contains a line break. */
export const shownPath = (path: string) => (/[\u0000-\u001f]/.test(path) ? JSON.stringify(path) : path);
