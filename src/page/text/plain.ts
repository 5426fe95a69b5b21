/** Without capitals and accents, letter for letter: a place in it is the same place in the text. */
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

/** Tells of `plain` texts which hold every word that was typed, in any order: one types "sessao" and means "Sessão". */
export function searchFor(typed: string): (text: string) => boolean {
  const words = plain(typed).split(" ");
  return (text) => words.every((word) => text.includes(word));
}
