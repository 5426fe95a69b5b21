import { Lexer, type Token, type TokensList } from "marked";

/** A text as Markdown blocks; the same block stays the same object while the text grows. */
export interface Reading {
  readonly text: string;
  readonly blocks: readonly Token[];
}

/** A new line can still change what these last blocks are; what stands above them is settled. */
const OPEN_BLOCKS = 3;

export const NOTHING_READ: Reading = { text: "", blocks: [] };

/** Reads the text whole. */
export function readBlocks(text: string): Reading {
  return { text, blocks: lex(text) };
}

/** Reads on after `before`, whose text is the beginning of this one: as cheap for a long answer as for a short one. */
export function readOn(before: Reading, text: string): Reading {
  if (text === before.text) return before;
  if (!text.startsWith(before.text)) return readBlocks(text);
  const settled = before.blocks.slice(0, settledCount(before.blocks));
  const start = settled.reduce((length, block) => length + block.raw.length, 0);
  const open = lex(text.slice(start)).map((block, index) => {
    const known = before.blocks[settled.length + index];
    return known?.raw === block.raw && known.type === block.type ? known : block;
  });
  return { text, blocks: [...settled, ...open] };
}

function settledCount(blocks: readonly Token[]): number {
  let open = 0;
  for (let index = blocks.length - 1; index >= 0; index--) {
    if (blocks[index]?.type !== "space") open++;
    if (open === OPEN_BLOCKS) return index;
  }
  return 0;
}

function lex(text: string): Token[] | TokensList {
  try {
    return new Lexer({ gfm: true }).lex(text);
  } catch {
    // Thousands of nested quotes exhaust the stack; such a text is shown as it stands.
    return [{ type: "text", raw: text, text }];
  }
}
