import { text } from "../ui/text.ts";

/** Signs that take no room, turn the direction of what follows, or look like a space. A joined emoji keeps its own. */
const UNSEEN =
  /(?<!\p{Extended_Pictographic}\p{Emoji_Modifier}?\ufe0f?)(?:\u200d|\ufe0f)|(?!\n|\t| |\u200d|\ufe0f)[\p{Cc}\p{Default_Ignorable_Code_Point}\p{Z}\u2800]/gu;
/** So much emptiness pushes what comes after it out of sight. */
const EMPTY_LINES = /\n(?:[ \t]*\n){4,}/g;
const GAP = /[ \t]{40,}(?=\S)/g;

/** A text that somebody has to judge, with everything in sight that could hide a part of it. */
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
