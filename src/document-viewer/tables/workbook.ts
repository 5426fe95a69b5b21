/** What the spreadsheet worker answers: texts as they are shown. */
export interface WorkbookAnswer {
  sheets: { name: string; rows: string[][] }[];
  /** Formulas that the file has no results for and that could not be worked out. */
  isCalculated: boolean;
}

export interface WorkbookQuestion {
  bytes: ArrayBuffer;
  /** Address of the engine that works formulas out. */
  engine: string;
  locale: string;
}
