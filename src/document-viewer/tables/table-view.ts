import { element } from "../element.ts";

const ROW_HEIGHT = 26;
/** The number of rows rendered above and below the visible ones. */
const SPARE_ROWS = 20;
const MAX_COLUMNS = 200;
const MAX_CELL_CHARS = 1000;

interface Table {
  /** Stays visible above the rows. */
  head: readonly string[];
  rows: readonly (readonly string[])[];
  /** The number of the first row. */
  from: number;
}

/**
 * Shows a table of any length; only rows near the visible ones are rendered. Answers whether all columns are shown.
 */
export function showTable(room: HTMLElement, { head, rows, from }: Table): boolean {
  const width = rows.reduce((most, row) => Math.max(most, row.length), head.length);
  const columns = Array.from({ length: Math.min(width, MAX_COLUMNS) }, (_, index) => index);
  const above = element("tr", { className: "spare" });
  const below = element("tr", { className: "spare" });
  const body = element("tbody");
  const top = element(
    "thead",
    {},
    element(
      "tr",
      {},
      element("th"),
      ...columns.map((column) => element("th", { scope: "col" }, head[column] ?? "")),
    ),
  );
  const table = element("table", {}, top, body);
  table.setAttribute("aria-rowcount", String(rows.length + 1));
  room.className = "room sheet";
  room.replaceChildren(table);

  let shown = "";
  const draw = () => {
    const first = Math.max(0, Math.floor(room.scrollTop / ROW_HEIGHT) - SPARE_ROWS);
    const last = Math.min(rows.length, first + Math.ceil(room.clientHeight / ROW_HEIGHT) + SPARE_ROWS * 2);
    if (shown === `${first} ${last}`) return;
    shown = `${first} ${last}`;
    above.style.height = `${first * ROW_HEIGHT}px`;
    below.style.height = `${(rows.length - last) * ROW_HEIGHT}px`;
    const drawn = rows
      .slice(first, last)
      .map((row, index) =>
        element(
          "tr",
          {},
          element("th", { scope: "row" }, String(from + first + index)),
          ...columns.map((column) => cell(row[column] ?? "")),
        ),
      );
    body.replaceChildren(above, ...drawn, below);
  };
  room.onscroll = draw;
  new ResizeObserver(draw).observe(room);
  draw();
  return width <= MAX_COLUMNS;
}

function cell(text: string): HTMLTableCellElement {
  const isNumber = /^(?:R\$|[$€£¥])?\s?[-+(]?[\d.,\s]*\d[\d.,\s]*%?\)?$/.test(text);
  return element("td", { className: isNumber ? "number" : "" }, text.slice(0, MAX_CELL_CHARS));
}
