/** The spreadsheet worker's answer, with texts as they are displayed. */
export interface WorkbookAnswer {
  sheets: { name: string; rows: string[][] }[];
  /** False when formulas without a stored result could not be computed. */
  isCalculated: boolean;
  /** Whether there are charts or pictures, which are not shown. */
  hasPictures: boolean;
}

export interface WorkbookQuestion {
  bytes: ArrayBuffer;
  /** The address of the engine that computes formulas. */
  engine: string;
  locale: string;
}
