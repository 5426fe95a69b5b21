import { cellText } from "./cell-text.ts";
import { packageParts } from "./package-parts.ts";
import { readXml } from "./read-xml.ts";

export interface Sheet {
  name: string;
  isHidden: boolean;
  /** Texts as they are displayed; empty rows and cells may be missing. */
  rows: string[][];
  /** Formulas whose result has to be computed, and the values of all other cells. */
  formulas: Formula[];
  inputs: Input[];
  grid: Grid;
  /** The path of the part with its charts and pictures. */
  drawing: string | undefined;
}

/** The sizes in pixels that the file gives its columns and rows, counted from 0. */
export interface Grid {
  columnWidth: number;
  columnWidths: number[];
  rowHeight: number;
  rowHeights: Map<number, number>;
}

/** A name that formulas use for a group of cells or a value. */
export interface DefinedName {
  name: string;
  /** Set if the name is only valid in this sheet. */
  sheet: number | undefined;
  formula: string;
}

interface Place {
  row: number;
  column: number;
  /** The number format. */
  format: string;
}

interface Formula extends Place {
  formula: string;
}

interface Input extends Place {
  value: string;
  isText: boolean;
}

const isSet = (value: string | undefined) => ["1", "true"].includes(value ?? "");

interface Workbook {
  sheets: Sheet[];
  names: DefinedName[];
  startsIn1904: boolean;
  /** False if the results that are stored with formulas mean nothing. */
  hasResults: boolean;
}

/** The texts in a workbook, without its formatting. */
export async function readWorkbook(bytes: ArrayBuffer, locale: string): Promise<Workbook> {
  const { read: part, relations } = packageParts(bytes);
  const [workbook = "", strings = "", styles = ""] = await Promise.all(
    ["workbook.xml", "sharedStrings.xml", "styles.xml"].map((name) => part(`xl/${name}`)),
  );
  const targets = await relations("xl/workbook.xml");
  const listed: { name: string; isHidden: boolean; path: string }[] = [];
  const names: DefinedName[] = [];
  let named: Omit<DefinedName, "formula"> = { name: "", sheet: undefined };
  let startsIn1904 = false;
  let hasResults = true;
  readXml(workbook, {
    open: (name, attribute) => {
      if (name === "workbookPr") startsIn1904 = isSet(attribute("date1904"));
      // This flag comes from programs that don't compute formulas and write 0 as the result.
      if (name === "calcPr") hasResults = !isSet(attribute("fullCalcOnLoad"));
      if (name === "definedName") {
        const scope = attribute("localSheetId");
        named = { name: attribute("name") ?? "", sheet: scope === undefined ? undefined : Number(scope) };
      }
      if (name !== "sheet") return;
      const state = attribute("state") ?? "visible";
      const path = targets.get(attribute("id")) ?? "";
      listed.push({ name: attribute("name") ?? "", isHidden: state !== "visible", path });
    },
    close: (name, content) => {
      if (name === "definedName") names.push({ ...named, formula: content });
    },
  });
  const cells = { strings: readStrings(strings), formats: readFormats(styles) };
  const book = { ...cells, startsIn1904, hasResults, locale };
  const sheets = await Promise.all(
    listed.map(async ({ name, isHidden, path }) => {
      const { drawingId, ...sheet } = readSheet((await part(path)) ?? "", book);
      const drawing = drawingId && (await relations(path)).get(drawingId);
      return { name, isHidden, drawing, ...sheet };
    }),
  );
  return { sheets, names, startsIn1904, hasResults };
}

/** The table of texts used by the cells. */
function readStrings(xml: string): string[] {
  const strings: string[] = [];
  let text = "";
  let isReading = true;
  readXml(xml, {
    open: (name) => {
      if (name === "si") text = "";
      // A pronunciation guide, which is not part of the text.
      if (name === "rPh") isReading = false;
    },
    close: (name, content) => {
      if (name === "t" && isReading) text += content;
      if (name === "rPh") isReading = true;
      if (name === "si") strings.push(text);
    },
  });
  return strings;
}

/** The built-in number formats in use. They only have to distinguish dates from numbers. */
const BUILT_IN: Record<number, string> = {
  ...{ 1: "0", 2: "0.00", 3: "#,##0", 4: "#,##0.00", 9: "0%", 10: "0.00%", 37: "#,##0", 38: "#,##0" },
  ...{ 39: "#,##0.00", 40: "#,##0.00", 14: "d/m/y", 15: "d/m/y", 16: "d/m/y", 17: "d/m/y", 18: "h:mm" },
  ...{ 19: "h:mm", 20: "h:mm", 21: "h:mm", 22: "d/m/y h:mm", 45: "h:mm", 46: "h:mm", 47: "h:mm" },
};

/** The number format for each cell style. */
function readFormats(xml: string): string[] {
  const own = new Map<number, string>();
  const formats: string[] = [];
  let isInCells = false;
  readXml(xml, {
    open: (name, attribute) => {
      if (name === "numFmt") own.set(Number(attribute("numFmtId")), attribute("formatCode") ?? "");
      if (name === "cellXfs") isInCells = true;
      if (name !== "xf" || !isInCells) return;
      const id = Number(attribute("numFmtId") ?? 0);
      formats.push(own.get(id) ?? BUILT_IN[id] ?? "");
    },
    close: (name) => {
      if (name === "cellXfs") isInCells = false;
    },
  });
  return formats;
}

interface Book {
  strings: readonly string[];
  formats: readonly string[];
  startsIn1904: boolean;
  hasResults: boolean;
  locale: string;
}

/** Widths are stored in characters, heights in points. */
const [CHARACTER, POINT] = [7, 4 / 3];

function readSheet(xml: string, book: Book) {
  const rows: string[][] = [];
  const formulas: Formula[] = [];
  const inputs: Input[] = [];
  const grid: Grid = { columnWidth: 64, columnWidths: [], rowHeight: 20, rowHeights: new Map() };
  let drawingId: string | undefined;
  let [row, column] = [0, 0];
  let [type, format, formula, value] = ["", "", "", ""];
  const finish = () => {
    const isText = ["s", "str", "inlineStr"].includes(type);
    const raw = type === "s" ? (book.strings[Number(value)] ?? "") : value;
    const isOpen = formula !== "" && (value === "" || !book.hasResults);
    if (isOpen) formulas.push({ row, column, formula, format });
    if (raw === "") return;
    if (!isOpen) inputs.push({ row, column, format, value: raw, isText });
    const texts = rows[row - 1] ?? [];
    rows[row - 1] = texts;
    texts[column - 1] = isText ? raw : cellText(raw, type, format, book);
  };
  readXml(xml, {
    open: (name, attribute) => {
      if (name === "row") {
        row = Number(attribute("r") ?? row + 1);
        column = 0;
        const height = attribute("ht");
        if (height) grid.rowHeights.set(row - 1, Number(height) * POINT);
      } else if (name === "c") {
        const place = attribute("r");
        column = place ? columnNumber(place) : column + 1;
        type = attribute("t") ?? "n";
        format = book.formats[Number(attribute("s") ?? 0)] ?? "";
        [formula, value] = ["", ""];
      } else if (name === "col") {
        const width = isSet(attribute("hidden")) ? 0 : Number(attribute("width") ?? 0) * CHARACTER;
        const last = Number(attribute("max"));
        for (let at = Number(attribute("min")); at <= last; at++) grid.columnWidths[at - 1] = width;
      } else if (name === "sheetFormatPr") {
        grid.columnWidth = Number(attribute("defaultColWidth") ?? 0) * CHARACTER || grid.columnWidth;
        grid.rowHeight = Number(attribute("defaultRowHeight") ?? 0) * POINT || grid.rowHeight;
      } else if (name === "drawing") drawingId = attribute("id");
    },
    close: (name, content) => {
      if (name === "v") value = content;
      else if (name === "t") value += content;
      else if (name === "f") formula = content;
      else if (name === "c") finish();
    },
  });
  return { rows, formulas, inputs, grid, drawingId };
}

export function columnNumber(place: string): number {
  let column = 0;
  for (const letter of place.replace(/[^A-Z]/g, "")) column = column * 26 + letter.charCodeAt(0) - 64;
  return column;
}
