import { cellText } from "./cell-text.ts";
import { packageParts } from "./package-parts.ts";
import { readXml } from "./read-xml.ts";

export interface Sheet {
  name: string;
  isHidden: boolean;
  /** Texts as they are displayed; empty rows and cells may be missing. */
  rows: string[][];
  /** Formulas whose result has to be computed, and if there are any, the values of all other cells. */
  formulas: Formula[];
  inputs: Input[];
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
}

interface Formula extends Place {
  formula: string;
  format: string;
}

interface Input extends Place {
  value: string;
  isText: boolean;
}

/** The texts in a workbook, without its formatting. */
export async function readWorkbook(
  bytes: ArrayBuffer,
  locale: string,
): Promise<{ sheets: Sheet[]; names: DefinedName[]; hasPictures: boolean }> {
  const { names: parts, read: part } = packageParts(bytes);
  const [workbook = "", relations = "", strings = "", styles = ""] = await Promise.all(
    ["workbook.xml", "_rels/workbook.xml.rels", "sharedStrings.xml", "styles.xml"].map((name) =>
      part(`xl/${name}`),
    ),
  );
  const targets = new Map<string | undefined, string>();
  readXml(relations, {
    open: (name, attribute) => {
      const target = attribute("Target") ?? "";
      // The path may be relative to the package's root or to the workbook's folder.
      if (name === "Relationship") targets.set(attribute("Id"), target.replace(/^\/?(?:xl\/)?/, "xl/"));
    },
  });
  const listed: { name: string; isHidden: boolean; path: string }[] = [];
  const names: DefinedName[] = [];
  let named: Omit<DefinedName, "formula"> = { name: "", sheet: undefined };
  const isSet = (value: string | undefined) => ["1", "true"].includes(value ?? "");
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
    listed.map(async ({ name, isHidden, path }) => ({
      ...{ name, isHidden },
      ...readSheet((await part(path)) ?? "", book),
    })),
  );
  const hasPictures = parts.some((name) => /^xl\/(?:charts|media)\//.test(name));
  return { sheets, names, hasPictures };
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

function readSheet(xml: string, book: Book): Pick<Sheet, "rows" | "formulas" | "inputs"> {
  const rows: string[][] = [];
  const formulas: Formula[] = [];
  const inputs: Input[] = [];
  let [row, column] = [0, 0];
  let [type, format, formula, value] = ["", "", "", ""];
  const finish = () => {
    const isText = ["s", "str", "inlineStr"].includes(type);
    const raw = type === "s" ? (book.strings[Number(value)] ?? "") : value;
    const isOpen = formula !== "" && (value === "" || !book.hasResults);
    if (isOpen) formulas.push({ row, column, formula, format });
    if (raw === "") return;
    if (!isOpen) inputs.push({ row, column, value: raw, isText });
    const texts = rows[row - 1] ?? [];
    rows[row - 1] = texts;
    texts[column - 1] = isText ? raw : cellText(raw, type, format, book);
  };
  readXml(xml, {
    open: (name, attribute) => {
      if (name === "row") {
        row = Number(attribute("r") ?? row + 1);
        column = 0;
      } else if (name === "c") {
        const place = attribute("r");
        column = place ? columnNumber(place) : column + 1;
        type = attribute("t") ?? "n";
        format = book.formats[Number(attribute("s") ?? 0)] ?? "";
        [formula, value] = ["", ""];
      }
    },
    close: (name, content) => {
      if (name === "v") value = content;
      else if (name === "t") value += content;
      else if (name === "f") formula = content;
      else if (name === "c") finish();
    },
  });
  return { rows, formulas, inputs };
}

function columnNumber(place: string): number {
  let column = 0;
  for (const letter of place.replace(/[^A-Z]/g, "")) column = column * 26 + letter.charCodeAt(0) - 64;
  return column;
}
