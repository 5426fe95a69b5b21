/*
 * Turns the head of a definition file into a record of settings, going line by line and accepting
 * a small subset of YAML. parseFrontMatter recognizes a key and then hands its value to a reader
 * for block text, lists or single values. Readers that take several lines return them or their
 * items, so that the main loop can skip what was consumed. Anything outside the subset throws a
 * SubagentValidationError rather than being interpreted loosely, apart from plain text, which is
 * kept as it is.
 */
import { t } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { SubagentValidationError } from "./definition-errors.ts";
import { DEFINITION_FIELDS } from "./validate-definition.ts";

/**
 * A head that sets systemPrompt is therefore rejected as having an unknown field.
 */
const KEYS = DEFINITION_FIELDS.filter((field) => field !== "systemPrompt") as readonly string[];
/**
 * The colon must be followed by white space or the end, so "model:x" is not a setting. The s flag
 * lets the value include a carriage return, which remains at the end of lines from files with
 * Windows line endings.
 */
const KEY_LINE = /^([A-Za-z][A-Za-z0-9]*):(?:\s*$|\s+(.*)$)/s;
const BLOCK_SCALAR = /^[|>][+-]?(?:\s+#.*)?$/;
const DASH_ITEM = /^\s*-\s+(.*)$/;
/**
 * The group includes the quotes because the match goes to JSON.parse; the single-quoted form
 * captures just the content.
 */
const DOUBLE_QUOTED = /^("(?:[^"\\]|\\.)*")\s*(?:#.*)?$/s;
const SINGLE_QUOTED = /^'((?:[^']|'')*)'\s*(?:#.*)?$/s;

/** Parses the settings in the head of a definition file: the few forms of YAML that such heads use. */
export function parseFrontMatter(head: string): JsonRecord {
  const lines = head.split("\n");
  const found: JsonRecord = {};
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? "";
    if (/^\s*(?:#|$)/.test(line)) continue;
    const [, key, raw = ""] = KEY_LINE.exec(line) ?? [];
    if (key === undefined) throw new SubagentValidationError(invalidLine(at + 2));
    checkKey(key, found);
    const value = raw.trim();
    if (BLOCK_SCALAR.test(value)) {
      const block = blockLines(lines, at + 1);
      found[key] = blockScalar(block, value.startsWith(">"), key);
      // Skips the lines of the block. With the key at index 3 and two block lines, at becomes 5
      // and the loop continues at 6.
      at += block.length;
    } else if (key === "tools" && value === "") {
      // Only tools may be a list. With no items below it the result is an empty list, whereas
      // another key without a value becomes null.
      const items = dashItems(lines, at + 1);
      found[key] = items.map(scalar);
      at += items.length;
    } else found[key] = key === "tools" && value.startsWith("[") ? inlineList(value) : scalar(value);
  }
  return found;
}

function checkKey(key: string, found: JsonRecord): void {
  if (!KEYS.includes(key)) {
    throw new SubagentValidationError(
      t(`Campo desconhecido no cabeçalho: ${key}.`, `Unknown frontmatter field: ${key}.`),
      key,
    );
  }
  if (Object.hasOwn(found, key)) {
    throw new SubagentValidationError(
      t(`Campo duplicado no cabeçalho: ${key}.`, `Duplicate frontmatter field: ${key}.`),
      key,
    );
  }
}

/** The following lines up to the first one that isn't indented. */
function blockLines(lines: readonly string[], from: number): string[] {
  // Blank lines don't match and so belong to the block, while a comment at the start of a line
  // ends it.
  const end = lines.findIndex((line, index) => index >= from && /^\S/.test(line));
  return lines.slice(from, end < 0 ? lines.length : end);
}

function blockScalar(lines: readonly string[], folded: boolean, key: string): string {
  // Blank lines are left out, since their length would otherwise lower the common indent. Only
  // spaces count, so a block indented with tabs has indent 0 and is rejected like an empty one.
  const indents = lines.filter((line) => line.trim() !== "").map((line) => /^ */.exec(line)?.[0].length ?? 0);
  const indent = indents.length > 0 ? Math.min(...indents) : 0;
  if (indent === 0) {
    throw new SubagentValidationError(t(`Valor de bloco vazio: ${key}.`, `Empty block scalar: ${key}.`), key);
  }
  const text = lines.map((line) => line.slice(indent)).join("\n");
  // A single line break becomes a space and blank lines stay: "a\nb\n\nc" gives "a b\n\nc". The
  // lookarounds consume no characters, so breaks around a line of one character are both replaced.
  return folded ? text.replace(/(?<=[^\n])\n(?=[^\n])/g, " ") : text;
}

function dashItems(lines: readonly string[], from: number): string[] {
  const items: string[] = [];
  for (const line of lines.slice(from)) {
    const item = DASH_ITEM.exec(line);
    // A blank line or comment between items ends the list too, and a later item is then rejected
    // as an invalid line.
    if (!item) break;
    items.push(item[1] ?? "");
  }
  return items;
}

function inlineList(value: string): unknown[] {
  const content = /^\[(.*)\]\s*(?:#.*)?$/s.exec(value)?.[1];
  if (content === undefined) {
    throw new SubagentValidationError(
      t("tools deve ser inherit ou uma lista YAML.", "Tools must be inherit or a YAML list."),
      "tools",
    );
  }
  // Empty brackets need their own case, because splitting an empty text gives one piece, which
  // would be read as null.
  return content.trim() === "" ? [] : splitOutsideQuotes(content).map(scalar);
}

function splitOutsideQuotes(content: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  let quote = "";
  for (let at = 0; at < content.length; at += 1) {
    const sign = content.charAt(at);
    // A doubled single quote needs no special case: it closes the string and opens it again.
    if (quote === '"' && sign === "\\") at += 1;
    else if (quote) quote = sign === quote ? "" : quote;
    else if (sign === '"' || sign === "'") quote = sign;
    else if (sign === ",") {
      pieces.push(content.slice(start, at));
      start = at + 1;
    }
  }
  if (quote) {
    throw new SubagentValidationError(t("Aspas não fechadas em tools.", "Unclosed quote in tools."), "tools");
  }
  return [...pieces, content.slice(start)];
}

/**
 * Quoted values are handled first, so "true" or "12" in quotes stays text. Without quotes they
 * become a boolean and a number.
 */
function scalar(raw: string): unknown {
  const value = raw.trim();
  if (value.startsWith('"')) return doubleQuoted(value);
  if (value.startsWith("'")) {
    const content = SINGLE_QUOTED.exec(value)?.[1];
    if (content === undefined) throw new SubagentValidationError(invalidQuotes());
    return content.replaceAll("''", "'");
  }
  // A comment needs white space before its sign: "a #b" becomes "a", but "a#b" stays whole.
  const plain = value.replace(/\s#.*$/s, "").trim();
  if (plain === "true" || plain === "false") return plain === "true";
  // Only whole numbers are converted; 1.5 remains text.
  if (/^-?\d+$/.test(plain)) return Number(plain);
  if (plain === "" || plain === "~" || plain.toLowerCase() === "null") return null;
  if (/^[!&*{}[\],#@`]|:\s/.test(plain)) {
    throw new SubagentValidationError(
      t(
        "Valor YAML não compatível. Use aspas em textos que contenham pontuação YAML.",
        "Unsupported YAML value. Quote text containing YAML punctuation.",
      ),
    );
  }
  return plain;
}

function doubleQuoted(value: string): unknown {
  try {
    // If the pattern doesn't match, JSON.parse gets an empty text and throws, so both kinds of
    // error end in the same message. Escapes that JSON lacks, such as \x41, are refused as well.
    return JSON.parse(DOUBLE_QUOTED.exec(value)?.[1] ?? "");
  } catch {
    throw new SubagentValidationError(invalidQuotes());
  }
}

const invalidLine = (line: number) =>
  t(`Cabeçalho YAML inválido na linha ${line}.`, `Invalid YAML frontmatter at line ${line}.`);

const invalidQuotes = () => t("Valor YAML entre aspas inválido.", "Invalid quoted YAML value.");
