import { columnNumber, type DefinedName, type Sheet } from "./read-workbook.ts";

/** The points of a series or its categories. */
export interface Points {
  texts: string[];
  values: (number | null)[];
  format: string;
}

/** The number of cells and stored points that all charts of a workbook may use. */
const MAX_POINTS = 2_000_000;
const MAX_REFERENCE_CHARS = 4096;
const COLUMNS = 16_384;
const AREA =
  /[(,]?\s*(?:'((?:[^']|'')*)'|([^'!,()]+))!\$?([A-Z]{1,3})\$?(\d{1,7})(?::\$?([A-Z]{1,3})\$?(\d{1,7}))?/y;

export interface CellRanges {
  /** The cells that a chart names; undefined if that is none of this workbook. */
  read(reference: string): Points | undefined;
  /** Throws when the charts use too many points. */
  spend(points: number): void;
}

/** Answers for the cells of a workbook, after its formulas were computed. */
export function cellRanges(sheets: readonly Sheet[], names: readonly DefinedName[]): CellRanges {
  const byName = new Map(sheets.map((sheet) => [sheet.name.toLowerCase(), sheet]));
  const inputs = new Map<Sheet, Map<number, Sheet["inputs"][number]>>();
  const formulas = new Map(names.map(({ name, formula }) => [name.toLowerCase(), formula]));
  let left = MAX_POINTS;
  const spend = (points: number) => {
    left -= points;
    if (left < 0) throw new Error("The charts have too many points.");
  };
  const inputsOf = (sheet: Sheet) => {
    const known =
      inputs.get(sheet) ??
      new Map(sheet.inputs.map((input) => [input.row * COLUMNS + input.column, input] as const));
    inputs.set(sheet, known);
    return known;
  };
  const read = (reference: string): Points | undefined => {
    const name = reference.slice(reference.lastIndexOf("!") + 1).toLowerCase();
    const formula = formulas.get(name) ?? reference;
    if (formula.length > MAX_REFERENCE_CHARS) return undefined;
    const points: Points = { texts: [], values: [], format: "" };
    AREA.lastIndex = 0;
    for (let area = AREA.exec(formula); area; area = AREA.exec(formula)) {
      const [, quoted, plain, column = "", row, lastColumn = column, lastRow = row] = area;
      const sheet = byName.get((quoted?.replaceAll("''", "'") ?? plain ?? "").toLowerCase());
      if (!sheet) return undefined;
      const [left, right] = [columnNumber(column), columnNumber(lastColumn)];
      const [top, bottom] = [
        Number(row),
        Math.min(Number(lastRow), Math.max(Number(row), sheet.rows.length)),
      ];
      spend(Math.max(0, bottom - top + 1) * Math.max(0, right - left + 1));
      const known = inputsOf(sheet);
      // Categories of several levels stand side by side; each row of them is one text.
      const hasLevels = bottom > top && right > left;
      for (let at = top; at <= bottom; at++) {
        const texts = sheet.rows[at - 1]?.slice(left - 1, right) ?? [];
        if (hasLevels) points.texts.push(texts.filter(Boolean).join(" "));
        for (let column = left; column <= right; column++) {
          const input = known.get(at * COLUMNS + column);
          if (!hasLevels) points.texts.push(texts[column - left] ?? "");
          points.values.push(input && !input.isText ? numberOf(input.value) : null);
          points.format ||= input?.format ?? "";
        }
      }
    }
    return points.values.length > 0 ? points : undefined;
  };
  return { read, spend };
}

export function numberOf(text: string | undefined): number | null {
  const value = Number(text);
  return text && Number.isFinite(value) ? value : null;
}
