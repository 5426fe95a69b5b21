import type { SheetDrawings } from "./read-drawings.ts";
import type { Grid } from "./read-workbook.ts";

/** The spreadsheet worker's answer, with texts as they are displayed. */
export interface WorkbookAnswer {
  sheets: WorkbookSheet[];
  /** False when formulas without a stored result could not be computed. */
  isCalculated: boolean;
}

export interface WorkbookSheet extends SheetDrawings {
  name: string;
  rows: string[][];
  grid: Grid;
}

export interface WorkbookQuestion {
  bytes: ArrayBuffer;
  /** The address of the engine that computes formulas. */
  engine: string;
  locale: string;
}
