import { expect, test } from "vitest";
import { type PackedPart, packParts, sheetParts } from "../desktop/documents/office-file.fixture.ts";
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
  ["1.75", "[h]:mm", "42:00"],
  ["0.0010416667", "[ss]", "0:01:30"],
  ["0.5", "# ?/?", "0,5"],
  ["2500", "_-[$R$-416]\\ * #,##0.00_-;\\-[$R$-416]\\ * #,##0.00_-", "R$ 2.500,00"],
  ["9.5", "#,##0.00\\ [$€-407]", "€ 9,50"],
  ["1310100", "00000-000", "01310100"],
  ["7", '0" days"', "7"],
])("%s in the format %j", (raw, format, text) => {
  expect(cellText(raw, "n", format, { startsIn1904: false, locale: "pt-BR" })).toBe(text);
});

test.each<[name: string, change: (part: string, xml: string) => string]>([
  [
    "whatever prefixes its program likes",
    (part, xml) => (part.includes("sheet1") ? xml.replace(/<(\/?)(?=[a-z])/g, "<$1x:") : xml),
  ],
  [
    "with zeros in place of results",
    (_, xml) =>
      xml.replace("</f>", "</f><v>0</v>").replace("</sheets>", '</sheets><calcPr fullCalcOnLoad="1"/>'),
  ],
])("a workbook is read %s", async (_, change) => {
  const parts = sheetParts([["a &amp; b", 1.5], ["=B1*2"]]);
  const file = packParts(parts.map(({ name, data }) => ({ name, data: change(name, String(data)) })));
  const { sheets } = await readWorkbook(
    file.buffer.slice(file.byteOffset, file.byteOffset + file.length) as ArrayBuffer,
    "en",
  );
  expect(sheets).toMatchObject([{ name: "Março", formulas: [{ row: 2, column: 1, formula: "B1*2" }] }]);
  expect(sheets[0]?.rows[0]).toEqual(["a & b", "1.5"]);
});

test("a workbook tells of its charts, which are not shown", async () => {
  const read = async (parts: PackedPart[]) =>
    readWorkbook(new Uint8Array(packParts(parts)).buffer, "en").then(({ hasPictures }) => hasPictures);
  const parts = sheetParts([["a", 1]]);
  // Some programs write a place for pictures into every sheet.
  expect(await read([...parts, { name: "xl/drawings/drawing1.xml", data: "<wsDr/>" }])).toBe(false);
  expect(await read([...parts, { name: "xl/charts/chart1.xml", data: "<chartSpace/>" }])).toBe(true);
});
