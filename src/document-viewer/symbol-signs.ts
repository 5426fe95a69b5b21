/** Bullets of lists are often in fonts that are only installed with the program that wrote the file. */
const SIGNS: Record<string, string> = {
  "\uf0b7": "•",
  "\uf0a7": "▪",
  "\uf06e": "■",
  "\uf071": "❑",
  "\uf076": "❖",
  "\uf0d8": "➢",
  "\uf0fc": "✓",
  "\uf0e0": "→",
};

/** Replaces such bullets by characters that every font has. */
export const withKnownSigns = (text: string) =>
  text.replace(/[\uf000-\uf0ff]/g, (sign) => SIGNS[sign] ?? "•");
