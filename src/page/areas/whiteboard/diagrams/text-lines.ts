/** The width of a text in CSS pixels. */
export type Measure = (text: string) => number;

/** Breaks a text into lines of at most this width; the rest is replaced by an ellipsis. */
export function wrapText(text: string, width: number, mostLines: number, measure: Measure): string[] {
  const lines: string[] = [];
  const words = text.trim().split(/\s+/);
  let line = "";
  for (const [index, word] of words.entries()) {
    const longer = line === "" ? word : `${line} ${word}`;
    if (measure(longer) <= width) {
      line = longer;
      continue;
    }
    if (lines.length === mostLines - 1)
      return [...lines, cutText([line, ...words.slice(index)], width, measure)];
    if (line !== "") lines.push(line);
    line = cutText([word], width, measure);
  }
  return [...lines, line];
}

function cutText(words: readonly string[], width: number, measure: Measure): string {
  const text = words.join(" ").trim();
  if (measure(text) <= width) return text;
  let [least, most] = [0, text.length];
  while (least < most) {
    const middle = Math.ceil((least + most) / 2);
    if (measure(`${text.slice(0, middle)}…`) <= width) least = middle;
    else most = middle - 1;
  }
  return `${text.slice(0, least).trimEnd()}…`;
}
