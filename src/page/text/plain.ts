/** Lower case without accents, with the same length, so that positions are the same as in the text. */
export function plain(text: string): string {
  const lower = text.toLowerCase();
  if (lower.length !== text.length) return text.replace(/[\s\S]/g, plainLetter);
  return lower.replace(/[^\u0000-\u007f]|[\t\n\r]/g, plainLetter);
}

function plainLetter(letter: string): string {
  if (/\s/.test(letter)) return " ";
  const bare = letter.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
  return bare.length === 1 ? bare : letter;
}

/** Answers a test whether a `plain` text contains all typed words in any order, so that "sessao" finds "Sessão". */
export function searchFor(typed: string): (text: string) => boolean {
  const words = plain(typed).split(" ");
  return (text) => words.every((word) => text.includes(word));
}
