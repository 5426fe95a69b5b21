import { text } from "../language.ts";

/**
 * Invisible characters, those that change the text's direction, and those that look like a space. In a joined emoji
 * they are allowed.
 */
const UNSEEN =
  /(?<!\p{Extended_Pictographic}\p{Emoji_Modifier}?\ufe0f?)(?:\u200d|\ufe0f)|(?!\n|\t| |\u200d|\ufe0f)[\p{Cc}\p{Default_Ignorable_Code_Point}\p{Z}\u2800]/gu;
/** So many empty lines would push the text after them out of sight. */
const EMPTY_LINES = /\n(?:[ \t]*\n){4,}/g;
const GAP = /(?<![ \t])[ \t]{40,}(?=\S)/g;

/** Makes invisible characters and long gaps visible, in a text that the person has to approve. */
export function revealed(source: string): string {
  return source
    .replace(/\r\n/g, "\n")
    .replace(UNSEEN, (sign) => `‹U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}›`)
    .replace(EMPTY_LINES, (lines) => {
      const count = lines.split("\n").length - 2;
      return `\n‹${text(`${count} linhas vazias`, `${count} empty lines`)}›\n`;
    })
    .replace(GAP, ({ length }) => ` ‹${text(`${length} espaços`, `${length} spaces`)}› `);
}
