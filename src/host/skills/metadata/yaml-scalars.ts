import { UNSAFE_TEXT } from "../../../shared/text/unsafe-text.ts";

// Reads the few forms of YAML that people use for names and descriptions. Other forms are refused with null.

const ESCAPES: Record<string, string> = {
  ...{ "0": "\0", a: "\x07", b: "\b", t: "\t", n: "\n", v: "\v", f: "\f", r: "\r", e: "\x1b" },
  ...{ " ": " ", '"': '"', "/": "/", "\\": "\\", _: "\u00a0", N: "\u0085", L: "\u2028", P: "\u2029" },
};
const CODE_LENGTHS: Record<string, number> = { x: 2, u: 4, U: 8 };
/** Only a comment may follow a closing quote. */
const AFTER_QUOTE = /^(?:[ \t]+(?:#.*)?)?$/;
const NOT_TEXT = /^(?:~|null|true|false|\.inf|\.nan|[+-]?\d[\d_.]*(?:e[+-]?\d+)?)$/i;

/** The value on the same line as its key. */
export function inlineScalar(text: string): string | null {
  const value = text.trim();
  if (value.startsWith('"')) return doubleQuoted(value);
  if (value.startsWith("'")) return singleQuoted(value);
  return plain(value);
}

/** The trimmed value; null when it contains characters that must not be shown. */
export function safeScalar(value: string, allowEmpty: boolean): string | null {
  const text = value.trim();
  return (text === "" && !allowEmpty) || UNSAFE_TEXT.test(text) ? null : text;
}

function doubleQuoted(value: string): string | null {
  let text = "";
  for (let at = 1; at < value.length; at++) {
    const character = value[at] ?? "";
    if (character === '"') return AFTER_QUOTE.test(value.slice(at + 1)) ? safeScalar(text, true) : null;
    if (character !== "\\") {
      text += character;
      continue;
    }
    at += 1;
    const mark = value[at] ?? "";
    const length = Object.hasOwn(CODE_LENGTHS, mark) ? (CODE_LENGTHS[mark] ?? 0) : 0;
    const escaped = length > 0 ? codePoint(value.slice(at + 1, at + 1 + length), length) : ESCAPES[mark];
    if (!escaped || (length === 0 && !Object.hasOwn(ESCAPES, mark))) return null;
    text += escaped;
    at += length;
  }
  return null;
}

function codePoint(digits: string, length: number): string | null {
  if (digits.length !== length || !/^[0-9a-f]+$/i.test(digits)) return null;
  const code = Number.parseInt(digits, 16);
  return code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff) ? null : String.fromCodePoint(code);
}

function singleQuoted(value: string): string | null {
  const [whole, content = ""] = /^'((?:[^']|'')*)'/.exec(value) ?? [];
  if (whole === undefined || !AFTER_QUOTE.test(value.slice(whole.length))) return null;
  return safeScalar(content.replaceAll("''", "'"), true);
}

function plain(value: string): string | null {
  const text = value.replace(/(?<=[ \t])#.*$/s, "").trim();
  if (/^[!&*{}[\],#`@]/.test(text) || /^[-?:](?:\s|$)/.test(text) || /:\s/.test(text)) return null;
  return NOT_TEXT.test(text) ? null : safeScalar(text, false);
}

/**
 * A text on the lines below its key. `header` is the rest of the key's line, `start` the first line below it, and
 * `end` in the answer the first line that does not belong to the text.
 */
export function blockScalar(
  lines: readonly string[],
  start: number,
  header: string,
): { value: string | null; end: number } {
  let end = start;
  while (end < lines.length && (isBlank(lines[end]) || lines[end]?.startsWith(" "))) end += 1;
  // "+" and "-" decide about line breaks at the end, which don't matter since the value is trimmed.
  const [, style, first, second] = /^([|>])(?:([1-9])?[+-]?|[+-]([1-9]))(?:\s+#.*|\s*)$/.exec(header) ?? [];
  if (!style) return { value: null, end };
  const digit = first ?? second;
  const taken = lines.slice(start, end).map((line) => (isBlank(line) ? "" : line));
  const written = taken.filter((line) => line !== "");
  const indents = written.map((line) => /^ */.exec(line)?.[0].length ?? 0);
  const indent = digit ? Number(digit) : Math.max(1, Math.min(...indents));
  if (written.length > 0 && indents.some((count) => count < indent)) return { value: null, end };
  const content = taken.map((line) => line.slice(indent));
  const text = style === "|" ? content.join("\n") : foldLines(content);
  return { value: safeScalar(text, true), end };
}

const isBlank = (line: string | undefined) => line?.trim() === "";

/** Joins consecutive lines; empty lines between them become line breaks. */
function foldLines(lines: readonly string[]): string {
  let text = "";
  let last: string | undefined;
  let empty = 0;
  for (const line of lines) {
    if (line === "") {
      empty += 1;
      continue;
    }
    if (last !== undefined) {
      const keepsBreak = /^\s/.test(last) || /^\s/.test(line);
      text += empty > 0 ? "\n".repeat(empty) : keepsBreak ? "\n" : " ";
    }
    text += line;
    last = line;
    empty = 0;
  }
  return text;
}
