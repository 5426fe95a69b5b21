import { expect, test } from "vitest";
import { packParts, sheetParts } from "../desktop/documents/office-file.fixture.ts";
import { cellText } from "./tables/cell-text.ts";
import { parseCsv } from "./tables/csv.ts";
import { readWorkbook } from "./tables/read-workbook.ts";

test.each<[text: string, rows: string[][]]>([
  [
    'a,b\r\n"x, ""y""\nz",\n',
    [
      ["a", "b"],
      ['x, "y"\nz', ""],
    ],
  ],
  [
    "a;b;c\n1,5;;",
    [
      ["a", "b", "c"],
      ["1,5", "", ""],
    ],
  ],
  ["a\tb\n\nc", [["a", "b"], [""], ["c"]]],
  ['"never closed', [["never closed"]]],
  ["", []],
])("the table in %j", (text, rows) => {
  expect(parseCsv(text, 100)).toEqual({ rows, isWhole: true });
});

test("a long table is cut between two rows", () => {
  expect(parseCsv("a\nb\nc", 2)).toEqual({ rows: [["a"], ["b"]], isWhole: false });
});

test.each<[raw: string, format: string, text: string]>([
  ["38204.5", "#,##0.00", "38.204,50"],
  ["38204.5", "", "38204,5"],
  ["0.256", "0.0%", "25,6%"],
  ["-3", '"R$" #,##0;("R$" #,##0)', "R$ -3"],
  ["46082", "dd/mm/yyyy", "01/03/2026"],
  ["0.75", "h:mm", "18:00"],
  ["7", '0" days"', "7"],
])("%s in the format %j", (raw, format, text) => {
  expect(cellText(raw, "n", format, { startsIn1904: false, locale: "pt-BR" })).toBe(text);
});

test("a workbook is read whatever prefixes its program likes", async () => {
  const parts = sheetParts([["a &amp; b", 1.5], ["=B1*2"]]).map(({ name, data }) => ({
    name,
    data: name.includes("sheet1") ? String(data).replace(/<(\/?)(?=[a-z])/g, "<$1x:") : data,
  }));
  const file = packParts(parts);
  const [sheet] = await readWorkbook(
    file.buffer.slice(file.byteOffset, file.byteOffset + file.length) as ArrayBuffer,
    "en",
  );
  expect(sheet).toMatchObject({
    name: "Março",
    rows: [["a & b", "1.5"]],
    formulas: [{ row: 2, column: 1, formula: "B1*2" }],
  });
});
