// TeX in answers. Markdown would take it apart: `\,` and `\\` lose their strokes, a line with `+ b` becomes a list.

const CLOSES: Record<string, string> = { $$: "$$", "\\[": "\\]", "\\begin": "\\end" };
const OPENING = / {0,3}(\$\$|\\\[|\\begin(?=\{))/;
const OPENS = new RegExp(`^${OPENING.source}`);
const OPENS_BELOW = new RegExp(`\\n(?=${OPENING.source})`, "g");
const EMPTY_LINE = /\n[ \t]*\n/;
/**
 * A formula ends within so many characters: comparing each opening with all that follows would take quadratic time.
 */
const LONGEST = 5000;

/** Escaped brackets and prices contain none of this. */
const isTex = (text: string) => /\\[a-z]|\^|(?<!\\)_/i.test(text);

/**
 * The formula on lines of its own with which the text begins. One that still grows has no end yet; an empty line ends
 * what is none.
 */
export function displayedFormula(source: string): string | undefined {
  const [begin = "", opening = ""] = OPENS.exec(source) ?? [];
  if (!opening) return undefined;
  const near = source.slice(0, LONGEST);
  const end = EMPTY_LINE.exec(near)?.index;
  const part = near.slice(0, end);
  if (opening === "\\[" && !isTex(part.slice(begin.length))) return undefined;
  const close = part.indexOf(CLOSES[opening] ?? "", begin.length);
  if (close < 0) return end === undefined && near === source ? part : undefined;
  const [rest = ""] = /[^\n]*/.exec(source.slice(close + 2)) ?? [];
  // A sentence goes on behind it.
  if (opening !== "\\begin" && !/^[.,;:]?[ \t]*$/.test(rest)) return undefined;
  return source.slice(0, close + 2 + rest.length);
}

/** Where in a paragraph a formula begins that follows without an empty line. It may be longer than the paragraph. */
export function formulaBelow(paragraph: string, source: string): number | undefined {
  for (const { index } of paragraph.matchAll(OPENS_BELOW)) {
    if (displayedFormula(source.slice(index + 1)) !== undefined) return index + 1;
  }
  return undefined;
}

const IN_SENTENCE =
  /\$\$[^$`]{1,2000}\$\$|\$(?![\s$])[^$`\n]{1,2000}(?<!\s)\$(?!\d)|\\\([\s\S]{1,2000}?\\\)|\\\[[\s\S]{1,2000}?\\\]/g;

/** Letters that no text needs: each stands for one formula while Markdown reads the sentence around it. */
const STANDS_IN = /[\uE000-\uF8FF]/g;
const FIRST = 0xe000;

/** Puts a letter in the place of each formula in a sentence; undefined if there is none. */
export function withoutFormulas(source: string): { text: string; formulas: string[] } | undefined {
  if (!/\$|\\[([]/.test(source) || source.search(STANDS_IN) >= 0) return undefined;
  const formulas: string[] = [];
  const text = source.replace(IN_SENTENCE, (formula) => {
    if (!isTex(formula.slice(1, -2))) return formula;
    return String.fromCharCode(FIRST + formulas.push(formula) - 1);
  });
  return formulas.length > 0 ? { text, formulas } : undefined;
}

/** Puts the formulas back into what was read. */
export function withFormulas<T>(read: T, formulas: readonly string[]): T {
  if (typeof read === "string") {
    return read.replace(STANDS_IN, (letter) => formulas[letter.charCodeAt(0) - FIRST] ?? letter) as T;
  }
  if (Array.isArray(read)) return read.map((part) => withFormulas(part, formulas)) as T;
  if (typeof read !== "object" || read === null) return read;
  return Object.fromEntries(
    Object.entries(read).map(([name, part]) => [name, withFormulas(part, formulas)]),
  ) as T;
}
