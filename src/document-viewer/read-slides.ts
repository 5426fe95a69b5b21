import { asEmu, type PptxSourceModel, readPptx } from "@pptx-glimpse/document";

/** The height of a table's row with one line of text of the usual size. */
const ROW_HEIGHT = asEmu(370_840);

/** Reads a presentation. Some programs leave the height of a table's rows open: they get room for a line of text. */
export function readSlides(bytes: ArrayBuffer): PptxSourceModel {
  const file = readPptx(new Uint8Array(bytes));
  const tables = file.slides.flatMap(({ shapes }) => shapes.filter((shape) => shape.kind === "table"));
  for (const row of tables.flatMap(({ table }) => table.rows)) {
    if (row.height === 0) Object.assign(row, { height: ROW_HEIGHT });
  }
  return file;
}
