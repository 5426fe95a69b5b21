import { Lexer, type Token, Tokenizer, type Tokens, type TokensList } from "marked";
import { displayedFormula, formulaBelow, withFormulas, withoutFormulas } from "./formulas.ts";

/** A text as Markdown blocks; unchanged blocks stay the same objects while the text grows. */
export interface Reading {
  readonly text: string;
  readonly blocks: readonly Token[];
}

/** A new line can still change the type of these last blocks, rows and items, but not of those above. */
const OPEN_BLOCKS = 3;

export const NOTHING_READ: Reading = { text: "", blocks: [] };

/** Reads the whole text. */
export function readBlocks(text: string): Reading {
  return { text, blocks: lex(text) };
}

/**
 * Continues after `before`, whose text is the beginning of this one, so that the time does not depend on the answer's
 * length.
 */
export function readOn(before: Reading, text: string): Reading {
  if (text === before.text) return before;
  if (!text.startsWith(before.text)) return readBlocks(text);
  const settled = before.blocks.slice(0, settledCount(before.blocks));
  const start = settled.reduce((length, block) => length + block.raw.length, 0);
  const first = before.blocks[settled.length];
  const open = (first && continued(first, text.slice(start))) ?? lex(text.slice(start));
  const kept = open.map((block, index) => {
    const known = before.blocks[settled.length + index];
    return known?.raw === block.raw && known.type === block.type ? known : block;
  });
  return { text, blocks: [...settled, ...kept] };
}

function settledCount(blocks: readonly Token[]): number {
  let open = 0;
  for (let index = blocks.length - 1; index >= 0; index--) {
    const block = blocks[index];
    if (block?.type !== "space") open++;
    if (open === OPEN_BLOCKS || (block && isLong(block))) return index;
  }
  return 0;
}

const isTable = (block: Token): block is Tokens.Table => block.type === "table";
const isList = (block: Token): block is Tokens.List => block.type === "list";
const isLong = (block: Token) =>
  (isTable(block) && block.rows.length > OPEN_BLOCKS) || (isList(block) && block.items.length > OPEN_BLOCKS);

/**
 * Reads a text that begins with a long table or list, of which only the end is read again. Before the end it puts what
 * that depends on: the table's head, or an item that makes all others paragraphs.
 */
function continued(block: Token, text: string): Token[] | undefined {
  if (!isLong(block)) return undefined;
  if (isTable(block)) {
    const settled = block.rows.slice(0, -OPEN_BLOCKS);
    const lines = block.raw.split("\n");
    const head = `${lines.slice(0, 2).join("\n")}\n`;
    const skipped = lines.slice(2, 2 + settled.length).join("\n").length + 1;
    const [end, ...others] = lex(head + text.slice(head.length + skipped));
    if (!end || !isTable(end)) return undefined;
    const raw = text.slice(0, skipped + end.raw.length);
    if (isMostlyFilledUp(raw)) return undefined;
    return [{ ...end, raw, rows: [...settled, ...end.rows] }, ...others];
  }
  if (isList(block)) {
    const settled = block.items.slice(0, -OPEN_BLOCKS);
    const skipped = settled.map(({ raw }) => raw).join("");
    const isSpaced = block.loose && EMPTY_LINE.test(skipped);
    const head = isSpaced ? `${ITEM.exec(skipped)?.[0].trim()} a\n\n` : "";
    const [end, ...others] = lex(head + text.slice(skipped.length));
    if (!end || !isList(end) || end.loose !== block.loose) return undefined;
    const raw = text.slice(0, skipped.length + end.raw.length - head.length);
    const items = [...settled, ...end.items.slice(isSpaced ? 1 : 0)];
    return [{ ...end, start: block.start, raw, items }, ...others];
  }
  return undefined;
}

/** An empty line between any two items makes all of them paragraphs. */
const EMPTY_LINE = /\n[ \t]*\n/;

/** Deeper nesting would exhaust the stack here or when rendering, so it is shown as plain text. */
const DEEPEST = 50;

function lex(text: string): Token[] | TokensList {
  try {
    const blocks = new HastyLexer({ gfm: true, tokenizer: new HastyTokenizer() }).lex(text);
    return blocks.map((block) => (isDeeper(block, DEEPEST) ? asItStands(block.raw) : block));
  } catch {
    return [asItStands(text)];
  }
}

/** Longer paragraphs are shown as plain text, since finding emphasis takes quadratic time. */
const LONGEST_PARAGRAPH = 20_000;
/** The same for so many characters that may mark emphasis: each is compared with all others. */
const MOST_SIGNS = 1000;

class HastyLexer extends Lexer {
  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    const isProse = source.length <= LONGEST_PARAGRAPH && (source.match(/[*_~]/g)?.length ?? 0) <= MOST_SIGNS;
    if (!isProse) {
      tokens.push(asItStands(source));
      return tokens;
    }
    const plain = withoutFormulas(source);
    if (!plain) return super.inlineTokens(source, tokens);
    tokens.push(...withFormulas(super.inlineTokens(plain.text), plain.formulas));
    return tokens;
  }
}

const TABLE_HEAD = /^.*\n[ \t|:-]+(?:\n|$)/;

/** So many cells are drawn at once. */
const FEW_CELLS = 10_000;

/**
 * Short rows are filled up to the table's width, so a few kilobytes could become millions of cells. A large table with
 * more cells than characters is shown as text.
 */
function isMostlyFilledUp(table: string): boolean {
  const lines = table.split("\n");
  const columns = lines[1]?.split("|").length ?? 0;
  return lines.length * columns > Math.max(table.length, FEW_CELLS);
}

/** The browser copies an address for each link that refers to it, so a longer one leads nowhere. */
const LONGEST_DEFINITION = 2000;

/** In lines. A longer item is probably a log, and parsing it takes quadratic time. */
const LONGEST_ITEM = 1000;
const ITEM = /^[ \t]*(?:[*+-]|\d{1,9}[.)])(?:[ \t]|$)/;

class HastyTokenizer extends Tokenizer {
  override fences(source: string): Tokens.Code | undefined {
    const formula = displayedFormula(source);
    return formula === undefined
      ? super.fences(source)
      : { type: "code", raw: formula, text: formula.trim() };
  }

  override paragraph(source: string) {
    const [paragraph = ""] = this.rules.block.paragraph.exec(source.slice(0, LONGEST_PARAGRAPH)) ?? [];
    return super.paragraph(source.slice(0, formulaBelow(paragraph, source)));
  }

  override table(source: string) {
    const [table = ""] = (TABLE_HEAD.test(source) && this.rules.block.table.exec(source)) || [];
    return isMostlyFilledUp(table) ? undefined : super.table(source);
  }

  override def(source: string) {
    const definition = super.def(source);
    if (!definition || definition.raw.length <= LONGEST_DEFINITION) return definition;
    return { ...definition, href: "", title: "" };
  }

  /** The longest text so far that has no such item: the next lists in it needn't be searched for one again. */
  #searched = "";

  override list(source: string) {
    if (this.#searched.endsWith(source)) return super.list(source);
    const end = tooLongItem(source);
    if (end === undefined && source.length > this.#searched.length) this.#searched = source;
    return end === 0 ? undefined : super.list(source.slice(0, end));
  }
}

/**
 * The start of the first item that is too long, in a list at the beginning of the text; the text's length if the list
 * ends before there is one.
 */
function tooLongItem(source: string): number | undefined {
  let item = 0;
  let lines = 0;
  let isAfterBlank = false;
  for (let start = 0, end = 0; start < source.length; start = end + 1) {
    end = source.indexOf("\n", start);
    if (end < 0) end = source.length;
    const line = source.slice(start, end);
    if (ITEM.test(line)) {
      item = start;
      lines = 0;
    } else if (start === 0 || /^(?:```|~~~|#)/.test(line) || (isAfterBlank && /^\S/.test(line))) {
      // There is no list, or it has ended before.
      return source.length;
    } else if (++lines > LONGEST_ITEM) return item;
    isAfterBlank = line.trim() === "";
  }
  return undefined;
}

const asItStands = (raw: string): Token => ({ type: "text", raw, text: raw });

function isDeeper(token: Token | Tokens.TableCell, levels: number): boolean {
  return levels === 0 || insideOf(token).some((inner) => isDeeper(inner, levels - 1));
}

function insideOf(token: Token | Tokens.TableCell): readonly (Token | Tokens.TableCell)[] {
  if ("items" in token) return token.items;
  if ("rows" in token) return [...token.header, ...token.rows.flat()];
  return ("tokens" in token && token.tokens) || [];
}
