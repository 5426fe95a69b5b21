import { element } from "../element.ts";

const ROW_HEIGHT = 26;
/** The number of rows rendered above and below the visible ones. */
const SPARE_ROWS = 20;
const MAX_COLUMNS = 200;
const MAX_CELL_CHARS = 1000;
/** In a narrow room, what lies above the cells becomes narrower too, up to a point. */
const [MIN_OVERLAY_WIDTH, OVERLAY_MARGIN] = [240, 12];

interface Table {
  /** Stays visible above the rows. */
  head: readonly string[];
  rows: readonly (readonly string[])[];
  /** The number of the first row. */
  from: number;
  /** The least width of each column, in pixels. */
  widths?: readonly number[];
  /** What lies above the cells. */
  overlays?: readonly Overlay[];
}

/** Where something lies above the cells. */
export interface Place {
  /** The cell in which it begins, counted from 0, and the distance from that cell's corner in pixels. */
  row: number;
  column: number;
  left: number;
  top: number;
  /** The size in pixels that it should have, and the number of rows that it may cover. */
  width: number;
  height: number;
  rows: number;
}

export interface Overlay extends Place {
  element: HTMLElement;
}

/**
 * Shows a table of any length; only rows near the visible ones are rendered. Answers whether all columns are shown.
 */
export function showTable(
  room: HTMLElement,
  { head, rows, from, widths, overlays: all = [] }: Table,
): boolean {
  const width = rows.reduce((most, row) => Math.max(most, row.length), head.length);
  const columns = Array.from({ length: Math.min(width, MAX_COLUMNS) }, (_, index) => index);
  const overlays = all.filter(({ column }) => column < columns.length);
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
  const heads = [...top.querySelectorAll("th")];
  for (const [column, width] of widths?.entries() ?? []) {
    const cell = heads[column + 1];
    if (cell) cell.style.minWidth = `${width}px`;
  }
  const table = element("table", {}, top, body);
  table.setAttribute("aria-rowcount", String(rows.length + 1));
  room.className = "room sheet";
  room.replaceChildren(table, ...overlays.map(({ element }) => element));

  const place = () => {
    if (overlays.length === 0) return;
    // Columns are as wide as the rendered texts need. They don't become narrower again, or these would move.
    for (const [at, width] of heads.map(({ offsetWidth }) => offsetWidth).entries()) {
      heads[at]?.style.setProperty("min-width", `${width}px`);
    }
    const corner = heads[0]?.offsetWidth ?? 0;
    const widest = Math.max(MIN_OVERLAY_WIDTH, room.clientWidth - corner - OVERLAY_MARGIN);
    for (const { element, row, column, left, top, width, height, rows } of overlays) {
      // A canvas between two pixels would be blurred.
      const sides = {
        left: (heads[column + 1]?.offsetLeft ?? corner) + left,
        top: (heads[0]?.offsetHeight ?? 0) + row * ROW_HEIGHT + top,
        width: Math.min(width, widest),
        height: Math.min(height, rows * ROW_HEIGHT),
      };
      for (const [side, length] of Object.entries(sides)) {
        element.style.setProperty(side, `${Math.round(length)}px`);
      }
    }
  };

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
    place();
  };
  room.onscroll = draw;
  // Only rows near the visible ones are in the document.
  document.oncopy = (event) => {
    const selection = getSelection();
    const isWhole = selection?.containsNode(above) && selection.containsNode(below);
    if (isWhole) copyWhole(event, from > 1 ? [head, ...rows] : rows);
  };
  new ResizeObserver(() => {
    draw();
    place();
  }).observe(room);
  draw();
  return width <= MAX_COLUMNS;
}

function copyWhole(event: ClipboardEvent, rows: readonly (readonly string[])[]): void {
  // As text, since elements for the millions of cells that a table can have would hold up the window.
  const html = rows.map((row) => `<tr>${row.map((text) => `<td>${escaped(text)}</td>`).join("")}</tr>`);
  const lines = rows.map((row) => row.map((text) => text.replace(/\s+/g, " ")).join("\t"));
  event.clipboardData?.setData("text/html", `<table>${html.join("")}</table>`);
  event.clipboardData?.setData("text/plain", lines.join("\n"));
  event.preventDefault();
}

const escaped = (text: string) => text.replace(/[&<]/g, (sign) => `&#${sign.charCodeAt(0)};`);

function cell(text: string): HTMLTableCellElement {
  const isNumber = /^(?:R\$|[$€£¥])?\s?[-+(]?[\d.,\s]*\d[\d.,\s]*%?\)?$/.test(text);
  return element("td", { className: isNumber ? "number" : "" }, text.slice(0, MAX_CELL_CHARS));
}
