/*
 * Checks what the viewer reads from delimited text, cell formats, workbooks, drawings and slides.
 * The first tests pass plain values to parseCsv and cellText. The others build an office file in
 * memory: a fixture supplies the parts, most tests change their XML as text, and packParts makes
 * the bytes that the readers take. For drawings, drawingsOf reads the workbook first, since charts
 * may need the values in its cells.
 */
import { expect, test } from "vitest";
import {
  chartParts,
  type PackedPart,
  packParts,
  sheetParts,
  slideParts,
} from "../desktop/documents/office-file.fixture.ts";
import { readSlides } from "./read-slides.ts";
import { cellRanges } from "./tables/cell-ranges.ts";
import { cellText } from "./tables/cell-text.ts";
import { parseCsv } from "./tables/csv.ts";
import type { Chart } from "./tables/drawings.ts";
import { drawingReader } from "./tables/read-drawings.ts";
import { readWorkbook } from "./tables/read-workbook.ts";

// The separator differs by text: where it is a semicolon, the comma in 1,5 belongs to the number.
// Within quotes, a doubled quote stands for one and a line break stays. A line break at the end
// adds no row, but an empty line in the middle is a row with one empty cell.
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
  // The limit of 100 rows lies above all these tables, so each is whole.
  expect(parseCsv(text, 100)).toEqual({ rows, isWhole: true });
});

test("a long table is cut between two rows", () => {
  expect(parseCsv("a\nb\nc", 2)).toEqual({ rows: [["a"], ["b"]], isWhole: false });
});

// Dates and times are counted in days: 0.75 is 18:00, 1.75 is 42 hours, and 0.0010416667 is 90
// seconds. The format decides the kind of value and its digits but isn't followed to the letter:
// brackets for negative numbers, the place of the currency sign, fractions and the word "days" are
// not kept.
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
  // A workbook that starts in 1904 would put the same day number 1462 days later.
  expect(cellText(raw, "n", format, { startsIn1904: false, locale: "pt-BR" })).toBe(text);
});

// The first change puts a prefix before the tag names of the sheet, closing tags included. The
// second stores 0 as the formula's result and asks for a full calculation on load, which says that
// the 0 was never computed.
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
  // The bytes may be a view into a larger buffer, so just their own range is cut out.
  const { sheets } = await readWorkbook(
    file.buffer.slice(file.byteOffset, file.byteOffset + file.length) as ArrayBuffer,
    "en",
  );
  // Rows and columns count from 1, so the formula is in A2.
  expect(sheets).toMatchObject([{ name: "Março", formulas: [{ row: 2, column: 1, formula: "B1*2" }] }]);
  expect(sheets[0]?.rows[0]).toEqual(["a & b", "1.5"]);
});

async function drawingsOf(parts: readonly PackedPart[]) {
  // Copying gives a buffer that holds these bytes and nothing else.
  const bytes = new Uint8Array(packParts(parts)).buffer;
  const { sheets, names, ...book } = await readWorkbook(bytes, "pt-BR");
  const read = drawingReader(bytes, { ...book, cells: cellRanges(sheets, names), locale: "pt-BR" });
  const [sheet] = sheets;
  if (!sheet) throw new Error("There is no sheet.");
  return read(sheet);
}

/**
 * Announces two points but has just the second, so the first must be read as null and not close
 * the gap.
 */
const stored = '<c:numCache><c:ptCount val="2"/><c:pt idx="1"><c:v>9</c:v></c:pt></c:numCache>';
/**
 * Takes the name from B1, the categories from A2:A3 and the values from B2:B3. The sheet's name
 * appears with and without quotes, and both have to be understood.
 */
const bars = (cache: string) =>
  `<c:barChart><c:ser><c:tx><c:strRef><c:f>Março!B1</c:f></c:strRef></c:tx><c:cat><c:numRef><c:f>'Março'!$A$2:$A$3</c:f></c:numRef></c:cat><c:val><c:numRef><c:f>Março!$B$2:$B$3</c:f>${cache}</c:numRef></c:val></c:ser></c:barChart>`;

test.each<[what: string, cache: string, flag: string, values: (number | null)[]]>([
  ["stored with it", stored, "", [null, 9]],
  ["in the cells, if none are stored", "", "", [1.5, 4]],
  ["in the cells, if its program computed nothing", stored, '<calcPr fullCalcOnLoad="1"/>', [1.5, 4]],
])("a chart shows the values %s", async (_, cache, flag, values) => {
  // In the replacement below, $& puts the matched tag back, so the flag lands right behind the
  // sheets.
  const parts = chartParts(
    [
      ["Loja", "Total"],
      ["Centro", 1.5],
      ["Praia", 4],
    ],
    bars(cache),
  ).map(({ name, data }) => ({
    name,
    data: String(data).replace("</sheets>", `$&${flag}`),
  }));
  const { drawings, missing } = await drawingsOf(parts);
  expect(missing).toEqual([]);
  expect(drawings).toMatchObject([
    {
      ...{ row: 1, column: 3, width: 480, height: 288 },
      content: { title: "Total", categories: ["Centro", "Praia"], series: [{ name: "Total", values }] },
    },
  ]);
});

test("a picture is shown where the sheet has it, however far it says that it reaches", async () => {
  // Swaps the chart for a picture and gives it an offset and a height of 1e99, which no sheet can
  // hold.
  const parts = chartParts([["a"]], "").map(({ name, data }) => ({
    name,
    data: String(data)
      .replace(/<graphicFrame>.*<\/graphicFrame>/, '<pic><blip r:embed="rId1"/></pic>')
      .replace("<colOff>0<", "<colOff>1e99<")
      .replace(/cy="\d+"/, 'cy="1e99"'),
  }));
  const { drawings } = await drawingsOf(parts);
  expect(drawings).toMatchObject([{ row: 1, column: 3, content: expect.any(Blob) }]);
  // Whatever the file claims, the space a drawing takes must stay bounded.
  for (const { rows, columns, height } of drawings)
    expect(Math.max(rows, columns, height)).toBeLessThan(5000);
});

test("a chart on a sheet of its own is shown, even if it is stored without a size", async () => {
  const parts = chartParts([["a", 1]], bars(stored)).map(({ name, data }) => ({
    name,
    data: String(data)
      .replaceAll("oneCellAnchor", "absoluteAnchor")
      .replace(/cx="\d+" cy="\d+"/, 'cx="0" cy="0"'),
  }));
  const [chart] = (await drawingsOf(parts)).drawings;
  // A missing chart counts as 0 and fails here too.
  expect(Math.min(chart?.width ?? 0, chart?.height ?? 0)).toBeGreaterThan(500);
});

test("a long series keeps what stands out", async () => {
  // The values alternate between 0 and 1 except for a single 99, which averaging neighbours would
  // flatten.
  const rows = Array.from({ length: 5000 }, (_, at) => ["", at === 3210 ? 99 : at % 2]);
  const plot =
    "<c:lineChart><c:ser><c:val><c:numRef><c:f>Março!$B$1:$B$1048576</c:f></c:numRef></c:val></c:ser></c:lineChart>";
  const { drawings } = await drawingsOf(chartParts(rows, plot));
  const [values = []] = drawings.map(({ content }) => (content as Chart).series[0]?.values);
  // The range names the whole column, of which 5000 rows are filled. They must shrink to 1000
  // values at most, with the 99 among them.
  expect(values.length).toBeLessThanOrEqual(1000);
  expect(values).toContain(99);
});

// In the last row each range spans 16,384 columns and two rows, so 64 series come to 2,097,152
// points.
test.each<[what: string, plot: string]>([
  ["of an unknown kind", "<c:surfaceChart><c:ser/></c:surfaceChart>"],
  ["without values", "<c:barChart/>"],
  [
    "with more points than there is time for",
    `<c:lineChart>${"<c:ser><c:val><c:numRef><c:f>Março!$A$1:$XFD$2</c:f></c:numRef></c:val></c:ser>".repeat(64)}</c:lineChart>`,
  ],
])("a chart %s is told as missing", async (_, plot) => {
  const { drawings, missing } = await drawingsOf(
    chartParts(
      [
        ["a", 1],
        ["b", 2],
      ],
      plot,
    ),
  );
  expect({ drawings, missing }).toEqual({ drawings: [], missing: ["chart"] });
});

test("the rows of a table on a slide aren't drawn over one another if their height is open", () => {
  const cell = "<a:tc><a:txBody><a:bodyPr/><a:p/></a:txBody></a:tc>";
  // A height of 0 leaves it to the content. Taken literally, all three rows would begin at the
  // same place.
  const rows = [0, 0, 900_000].map((height) => `<a:tr h="${height}">${cell}</a:tr>`).join("");
  const frame = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="3" name="t"/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr><p:xfrm><a:off x="0" y="0"/><a:ext cx="9" cy="9"/></p:xfrm><a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/table"><a:tbl><a:tblGrid><a:gridCol w="9"/></a:tblGrid>${rows}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>`;
  // Puts the table last among the slide's shapes, with $& keeping the closing tag.
  const parts = slideParts(["Preços"]).map(({ name, data }) => ({
    name,
    data: String(data).replace("</p:spTree>", `${frame}$&`),
  }));
  const [slide] = readSlides(new Uint8Array(packParts(parts)).buffer).slides;
  const table = slide?.shapes.find((shape) => shape.kind === "table")?.table;
  // The open rows get a height of their own, while a stated one is kept.
  expect(table?.rows.map(({ height }) => height)).toEqual([370_840, 370_840, 900_000]);
});
