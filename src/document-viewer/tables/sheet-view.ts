/*
 * Turns the bytes of a workbook into tabs and a table. A worker parses the bytes and computes
 * formulas; its answer supplies each sheet's texts, column widths and drawings, and a click on a
 * tab hands that sheet to `showTable`. `shown` outlives the call, so showing changed bytes reopens
 * the sheet of the same name.
 */
import { uiLocale } from "../../shared/language/ui-language.ts";
import { element } from "../element.ts";
import type { Stage } from "../stage.ts";
import { texts } from "../texts.ts";
import { workerFrom } from "../worker-from.ts";
import { overlaysOf } from "./drawings-view.ts";
import { showTable } from "./table-view.ts";
import type { WorkbookAnswer, WorkbookQuestion } from "./workbook.ts";

/** The name of the sheet that the person sees, who stays there when the document changes. */
let shown = "";

/** Shows a tab for each sheet. */
export async function showWorkbook(stage: Stage, bytes: ArrayBuffer): Promise<void> {
  const { sheets, isCalculated } = await readWorkbook(bytes);
  if (!isCalculated) stage.notice(texts.uncalculated());
  const missing = new Set(sheets.flatMap((sheet) => sheet.missing));
  if (missing.size > 0) stage.notice(texts.missing(missing));
  // Shared by all tabs, so that the notice about cut columns appears once, however many sheets are
  // too wide.
  let isWhole = true;
  const show = (index: number) => {
    const { name = "", rows = [], drawings = [], grid } = sheets[index] ?? {};
    shown = name;
    // The cells go on beside and below the drawings.
    const height = drawings.reduce((most, { row, rows }) => Math.max(most, row + Math.ceil(rows) + 1), 0);
    // At least one column, even without any sheet. A drawing that starts in column 3, counted from
    // 0, and covers 2.5 columns needs 3 + 3 + 1 = 7.
    const width = [
      ...rows.map(({ length }) => length),
      ...drawings.map(({ column, columns }) => column + Math.ceil(columns) + 1),
    ].reduce((most, length) => Math.max(most, length), 1);
    const empty = Array.from({ length: Math.max(0, height - rows.length) }, () => []);
    const head = Array.from({ length: width }, (_, column) => columnName(column));
    // Drawings are placed by cell, so the columns then need at least the file's widths; a hidden
    // column keeps its 0.
    const widths =
      drawings.length > 0 ? head.map((_, at) => grid?.columnWidths[at] ?? grid?.columnWidth ?? 0) : [];
    for (const [at, tab] of tabs.entries()) tab.ariaSelected = String(at === index);
    const hasAllColumns = showTable(stage.room, {
      ...{ head, rows: [...rows, ...empty], from: 1, widths },
      overlays: overlaysOf(drawings),
    });
    if (isWhole && !hasAllColumns) stage.notice(texts.partial());
    isWhole &&= hasAllColumns;
  };
  const tabs = sheets.map(({ name }, index) =>
    element("button", { type: "button", role: "tab", onclick: () => show(index) }, name),
  );
  const list = element("nav", { className: "tabs", role: "tablist", ariaLabel: texts.sheets() }, ...tabs);
  if (sheets.length > 1) stage.room.after(list);
  else stage.tools.append(element("span", {}, sheets[0]?.name ?? ""));
  // This is -1 when no sheet has that name, which falls back to the first. `show` uses `tabs`, so
  // it can't run before they exist.
  const last = sheets.findIndex(({ name }) => name === shown);
  show(Math.max(0, last));
}

async function readWorkbook(bytes: ArrayBuffer): Promise<WorkbookAnswer> {
  const worker = workerFrom("xlsx-worker.js");
  try {
    return await new Promise((done, fail) => {
      worker.onmessage = ({ data }) => ("failed" in data ? fail(new Error(data.failed)) : done(data));
      worker.onerror = ({ message }) => fail(new Error(message));
      const engine = new URL("assets/ironcalc.wasm", document.baseURI).href;
      // The buffer is transferred, not copied, so the caller can't read `bytes` after this.
      worker.postMessage({ bytes, engine, locale: uiLocale() } satisfies WorkbookQuestion, [bytes]);
    });
  } finally {
    worker.terminate();
  }
}

/** The column's letters: "A" to "Z", "AA" and so on. */
function columnName(column: number): string {
  // No letter stands for zero, hence the - 1 below: 27 gives "B" behind columnName(0), so "AB",
  // and 702 gives "AAA".
  const letter = String.fromCharCode(65 + (column % 26));
  return column < 26 ? letter : columnName(Math.floor(column / 26) - 1) + letter;
}
