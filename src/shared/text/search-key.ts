/** The form in which typed words and names are compared: without case and accents. */
export function searchKey(text: string): string {
  return withoutDiacritics(text.toLowerCase());
}

// Only these characters can change, so the rest of the text is skipped quickly.
export const withoutDiacritics = (text: string) => text.replace(/[^\u0000-\u007f]+|[\^`]/g, stripDiacritics);
const stripDiacritics = (run: string) => run.normalize("NFD").replace(/\p{Diacritic}/gu, "");
