import type { Stage } from "../stage.ts";
import { texts } from "../texts.ts";
import { parseCsv } from "./csv.ts";
import { showTable } from "./table-view.ts";

const MAX_ROWS = 500_000;

/** Shows a text table, with its first line as the head. */
export async function showCsv(stage: Stage, bytes: ArrayBuffer): Promise<void> {
  const { rows, isWhole } = parseCsv(new TextDecoder().decode(bytes), MAX_ROWS);
  const [head = [], ...rest] = rows;
  const hasAllColumns = showTable(stage.room, { head, rows: rest, from: 2 });
  if (!isWhole || !hasAllColumns) stage.notice(texts.partial());
}
