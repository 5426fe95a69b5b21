/** Lower case without accents. `placesIn` tells which position in it is which one in the text. */
export function plain(written: string): string {
  // In names from a Mac, accents are characters of their own.
  const text = written.normalize("NFC");
  const lower = text.toLowerCase();
  if (lower.length !== text.length) return text.replace(/[\s\S]/g, plainLetter);
  return lower.replace(/[^\u0000-\u007f]|[\t\n\r]/g, plainLetter);
}

function plainLetter(letter: string): string {
  if (/\s/.test(letter)) return " ";
  const bare = letter.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
  return bare.length === 1 ? bare : letter;
}

/** Where each character of the `plain` form, and its end, are in the text itself; undefined where nothing differs. */
export function placesIn(text: string): readonly number[] | undefined {
  if (text.normalize("NFC").length === text.length) return undefined;
  const letters = [...text.matchAll(/[\s\S][\p{M}\u1160-\u11ff]*/gu)];
  const places = letters.flatMap(({ 0: letter, index }) => Array(letter.normalize("NFC").length).fill(index));
  return [...places, text.length];
}

/** Answers a test whether a `plain` text contains all typed words in any order, so that "sessao" finds "Sessão". */
export function searchFor(typed: string): (text: string) => boolean {
  const words = plain(typed).split(" ");
  return (text) => words.every((word) => text.includes(word));
}
