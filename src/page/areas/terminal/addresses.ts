import type { IBufferLine, ILink, Terminal } from "@xterm/xterm";
import { addressesIn, trimCandidate } from "../../../shared/terminal-output/local-preview-url.ts";

/** Opens the web addresses that a program prints with a click. */
export function linkAddresses(terminal: Terminal, open: (address: string) => void): void {
  terminal.registerLinkProvider({
    provideLinks(row, answer) {
      const { text, cells } = wholeLine(terminal, row);
      const links = addressesIn(text).flatMap(({ address: candidate, index }): ILink[] => {
        // Leave out punctuation that ends the sentence.
        const address = trimCandidate(candidate, true);
        const start = cells[index];
        const end = cells[index + address.length - 1];
        return start && end ? [{ text: address, range: { start, end }, activate: () => open(address) }] : [];
      });
      answer(links);
    },
  });
}

/** The longest address that is recognized, in rows. */
const MOST_ROWS = 25;

interface Cell {
  x: number;
  y: number;
}

/** The complete line that this row belongs to, with the position of each character. Rows count from 1. */
function wholeLine({ buffer, cols }: Terminal, row: number): { text: string; cells: Cell[] } {
  const at = (y: number): IBufferLine | undefined => buffer.active.getLine(y - 1);
  let first = row;
  while (row - first < MOST_ROWS && at(first)?.isWrapped) first--;
  let text = "";
  const cells: Cell[] = [];
  for (let y = first; y === first || (y - row < MOST_ROWS && at(y)?.isWrapped); y++) {
    for (let x = 1; x <= cols; x++) {
      const cell = at(y)?.getCell(x - 1);
      // The second half of a wide character.
      if (!cell || cell.getWidth() === 0) continue;
      const characters = cell.getChars() || " ";
      text += characters;
      while (cells.length < text.length) cells.push({ x, y });
    }
  }
  return { text, cells };
}
