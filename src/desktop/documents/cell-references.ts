/*
 * Finds the cells that a spreadsheet text refers to and refuses the document when they exceed the
 * preview's limits. A lone address takes a short path; other text first loses its quoted parts and
 * sheet names, then each match widens the caller's bounds. As the same bounds can go through many
 * calls, the limit applies to the whole rectangle reached so far. Plain numbers have their own
 * check against a range.
 */
import { DOCUMENT_PREVIEW_LIMITS, PreviewFailure } from "../../shared/documents/documents.ts";
import { decodeXml } from "../../shared/documents/xml-text.ts";

const { maxSheetCells, maxSheetRows, maxSheetColumns } = DOCUMENT_PREVIEW_LIMITS;

/** The last row and column to which anything refers. */
export interface Bounds {
  row: number;
  column: number;
}

/**
 * These two keep a match from beginning or ending inside a longer name, so "A1_x" holds no cell.
 */
const ALONE = "(?![\\p{L}\\d_.])";
const AFTER_NOTHING = "(?<![\\p{L}\\d_.])";
const WHOLE_LINES = new RegExp(
  `${AFTER_NOTHING}(?:\\$?[A-Za-z]+\\s*:\\s*\\$?[A-Za-z]+|\\$?\\d+\\s*:\\s*\\$?\\d+)${ALONE}`,
  "u",
);
const CELL = new RegExp(`${AFTER_NOTHING}\\$?([A-Za-z]+)\\$?(\\d+)${ALONE}`, "gu");
const ONE_CELL = /^([A-Z]{1,3})([1-9]\d{0,6})$/;
const UNQUOTED_SHEET = new RegExp(`(?:\\[[^[\\]]*\\])?${AFTER_NOTHING}[\\p{L}\\d_.]+!`, "gu");

/**
 * Throws when the text refers to cells beyond a sheet's limits. The lenient mode ignores functions and names that
 * only look like cells.
 */
export function checkReferences(raw: string, bounds: Bounds, mode: "strict" | "lenient"): void {
  const [, letters, digits] = ONE_CELL.exec(raw) ?? [];
  if (letters && digits) {
    extend(bounds, letters, digits);
    return;
  }
  const text = withoutQuoted(decodeXml(raw)).replace(UNQUOTED_SHEET, "");
  // A range such as "A:C" or "3:7" names no last cell, so there is nothing to measure.
  if (WHOLE_LINES.test(text)) throw new PreviewFailure("resource-limit");
  for (const match of text.matchAll(CELL)) {
    const [cell, column = "", row = ""] = match;
    if (mode === "lenient") {
      // "LOG10(" is skipped for its bracket, and "VENDAS2024" for its more than three letters.
      // Beside a colon, such a long name counts as a cell after all.
      const next = signFrom(text, match.index + cell.length, 1);
      const isRange = next === ":" || signFrom(text, match.index - 1, -1) === ":";
      if (next === "(" || (column.length > 3 && !isRange)) continue;
    }
    extend(bounds, column, row);
  }
}

function extend(bounds: Bounds, letters: string, digits: string): void {
  let column = 0;
  for (const letter of letters.toUpperCase()) {
    // "AB" gives 1, then 1 * 26 + 2 = 28. Checking at each letter ends long names early.
    column = column * 26 + letter.charCodeAt(0) - 64;
    if (column > maxSheetColumns) throw new PreviewFailure("resource-limit");
  }
  const row = Number(digits);
  if (row < 1 || !Number.isSafeInteger(row)) throw new PreviewFailure("invalid-format");
  bounds.row = Math.max(bounds.row, row);
  bounds.column = Math.max(bounds.column, column);
  // The product covers the whole rectangle: A10 followed by T1 makes 10 * 20 = 200 cells, though
  // only two were named.
  if (row > maxSheetRows || bounds.row * bounds.column > maxSheetCells) {
    throw new PreviewFailure("resource-limit");
  }
}

/** The first character that is not white space. */
function signFrom(text: string, start: number, step: 1 | -1): string | undefined {
  let at = start;
  while (/\s/.test(text[at] ?? "")) at += step;
  return text[at];
}

/** Removes sheet names in single quotes, with the mark after them, and texts in double quotes. */
function withoutQuoted(text: string): string {
  const kept: string[] = [];
  let from = 0;
  for (let at = 0; at < text.length; ) {
    const quote = text[at];
    if (quote !== "'" && quote !== '"') {
      at++;
      continue;
    }
    let end = text.indexOf(quote, at + 1);
    // A doubled quote stands for the character itself, as in 'It''s'!A1, and doesn't end the text.
    while (end >= 0 && text[end + 1] === quote) end = text.indexOf(quote, end + 2);
    // Without a closing quote, the rest is kept and searched for cells.
    if (end < 0) break;
    const isName = quote === "'";
    if (!isName || text[end + 1] === "!") {
      kept.push(text.slice(from, at));
      // For a name the mark goes too: 'Jan 1'!B2 becomes B2.
      from = end + (isName ? 2 : 1);
    }
    at = end + 1;
  }
  kept.push(text.slice(from));
  return kept.join("");
}

export function boundedInteger(raw: string, least: number, most: number): void {
  const text = decodeXml(raw);
  // Signs, blanks and an empty text are a wrong format; only a number out of range counts as a
  // limit.
  if (!/^\d+$/.test(text)) throw new PreviewFailure("invalid-format");
  const value = Number(text);
  if (value < least || value > most) throw new PreviewFailure("resource-limit");
}
