import init, { Model } from "@ironcalc/wasm";
import { cellRanges } from "./cell-ranges.ts";
import { cellText } from "./cell-text.ts";
import { drawingReader } from "./read-drawings.ts";
import { type DefinedName, readWorkbook, type Sheet } from "./read-workbook.ts";
import type { WorkbookAnswer, WorkbookQuestion } from "./workbook.ts";

declare const postMessage: (answer: WorkbookAnswer | { failed: string }) => void;

addEventListener("message", async (event) => {
  try {
    postMessage(await answer((event as MessageEvent<WorkbookQuestion>).data));
  } catch (error) {
    postMessage({ failed: String(error) });
  }
});

async function answer({ bytes, engine, locale }: WorkbookQuestion): Promise<WorkbookAnswer> {
  const { sheets, names, startsIn1904, hasResults } = await readWorkbook(bytes, locale);
  let isCalculated = true;
  if (sheets.some(({ formulas }) => formulas.length > 0)) {
    isCalculated = await calculate(sheets, names, engine, locale).catch(() => false);
  }
  const cells = cellRanges(sheets, names);
  const readDrawings = drawingReader(bytes, { cells, startsIn1904, hasResults, locale });
  const shown = sheets.filter(({ isHidden }) => !isHidden);
  return {
    isCalculated,
    sheets: await Promise.all(
      shown.map(async (sheet) => ({
        name: sheet.name,
        // Fills holes in the lists, so that rows and cells keep their numbers.
        rows: Array.from(sheet.rows, (row) => Array.from(row ?? [], (text) => text ?? "")),
        grid: sheet.grid,
        ...(await readDrawings(sheet)),
      })),
    ),
  };
}

/** What the engine answers for formulas that it doesn't know, such as those that name a table. */
const UNKNOWN_FORMULA = ["#ERROR!", "#N/IMPL!"];

/**
 * Computes formulas without a stored result, as programs leave them that write spreadsheets without a calculation
 * engine. Answers whether all could be computed.
 */
async function calculate(
  sheets: readonly Sheet[],
  names: readonly DefinedName[],
  engine: string,
  locale: string,
): Promise<boolean> {
  await init({ module_or_path: engine });
  const model = new Model("book", "en", "UTC", "en");
  model.pauseEvaluation();
  for (const [index, { name }] of sheets.entries()) {
    if (index > 0) model.newSheet();
    model.renameSheet(index, name);
  }
  for (const { name, sheet, formula } of names) {
    try {
      model.newDefinedName(name, sheet, formula);
    } catch {
      // Some names, such as print areas, can't be defined; only a formula that uses one fails.
    }
  }
  for (const [index, { inputs, formulas }] of sheets.entries()) {
    for (const { row, column, value, isText } of inputs) {
      // The quote keeps a text that looks like a formula or a number from being read as one.
      model.setUserInput(index, row, column, isText ? `'${value}` : value);
    }
    for (const { row, column, formula } of formulas) model.setUserInput(index, row, column, `=${formula}`);
  }
  model.resumeEvaluation();
  model.evaluate();
  let isComplete = true;
  for (const [index, { rows, formulas, inputs }] of sheets.entries()) {
    for (const { row, column, format } of formulas) {
      const { outcome, usual } = resultAt(model, index, row, column);
      const result = UNKNOWN_FORMULA.includes(outcome) ? "" : outcome;
      isComplete &&= result === outcome;
      const isNumber = result !== "" && Number.isFinite(Number(result));
      inputs.push({ row, column, format: format || usual, value: result, isText: !isNumber });
      const texts = rows[row - 1] ?? [];
      rows[row - 1] = texts;
      texts[column - 1] = isNumber
        ? cellText(result, "n", format || usual, { startsIn1904: false, locale })
        : result;
    }
  }
  return isComplete;
}

/** The engine formats dates and money for one country, so only the number is used, and whether it is a date. */
function resultAt(model: Model, sheet: number, row: number, column: number) {
  const shown = model.getFormattedCellValue(sheet, row, column);
  const isDate = /\d\/\d/.test(shown);
  if (!isDate && !/^-?\$/.test(shown)) return { outcome: shown, usual: "" };
  model.updateRangeStyle({ sheet, row, column, width: 1, height: 1 }, "num_fmt", "general");
  const usual = isDate ? (shown.includes(":") ? "d/m/y h:mm" : "d/m/y") : "";
  return { outcome: model.getFormattedCellValue(sheet, row, column), usual };
}
