const SEPARATORS = [",", ";", "\t", "|"];
/** The part of a text from which the separator is found. */
const SAMPLE_CHARS = 4096;

/** The rows of a text table. Quoted values may contain separators and line breaks; two quotes stand for one. */
export function parseCsv(text: string, maxRows: number): { rows: string[][]; isWhole: boolean } {
  const separator = separatorOf(text.slice(0, SAMPLE_CHARS));
  const end = new RegExp(`[${separator}\\r\\n]`, "g");
  const rows: string[][] = [];
  let row: string[] = [];
  let at = 0;
  while (at < text.length && rows.length < maxRows) {
    let value = "";
    if (text[at] === '"') {
      let close = text.indexOf('"', at + 1);
      while (close >= 0 && text[close + 1] === '"') close = text.indexOf('"', close + 2);
      if (close < 0) close = text.length;
      value = text.slice(at + 1, close).replaceAll('""', '"');
      at = close + 1;
    }
    end.lastIndex = at;
    const stop = end.exec(text)?.index ?? text.length;
    row.push(value + text.slice(at, stop));
    at = stop + 1;
    if (text[stop] === separator && at <= text.length) {
      // After a separator at the very end there is an empty value.
      if (at === text.length) row.push("");
      else continue;
    }
    if (text[stop] === "\r" && text[at] === "\n") at++;
    rows.push(row);
    row = [];
  }
  return { rows, isWhole: at >= text.length };
}

function separatorOf(sample: string): string {
  const line = sample.replace(/"[^"]*"/g, "").split(/\r?\n/, 1)[0] ?? "";
  const counts = SEPARATORS.map((separator) => line.split(separator).length);
  return SEPARATORS[counts.indexOf(Math.max(...counts))] ?? ",";
}
