// Parses the part of YAML that the workbench uses in its two documents: maps and lists by indentation, one-line
// lists, texts in JSON's quotes, and unquoted words.

export type YamlValue = string | number | boolean | YamlValue[] | YamlMap;
export interface YamlMap {
  [key: string]: YamlValue;
}

/**
 * Lines form a queue that the readers share and take from the front. readList rewrites indent and
 * text of the first one, while number keeps the place in the source for messages.
 */
interface Line {
  number: number;
  indent: number;
  text: string;
}

const KEY = /^("(?:[^"\\]|\\.)*"|[\w.:-]*[\w.-]):(?: +(.*))?$/;

export function readYaml(source: string): YamlValue {
  const lines: Line[] = [];
  source.split("\n").forEach((raw, index) => {
    const text = raw.trimEnd();
    const indent = text.length - text.trimStart().length;
    if (text !== "") lines.push({ number: index + 1, indent, text: text.slice(indent) });
  });
  const first = lines[0];
  if (!first) return {};
  const value = readBlock(lines, first.indent);
  const rest = lines[0];
  // A block stops at the first line that does not fit its indentation. Whatever no caller took is
  // refused here, so nothing is dropped silently.
  if (rest) throw new Error(`line ${rest.number}: "${rest.text}" does not belong here`);
  return value;
}

function readBlock(lines: Line[], indent: number): YamlValue {
  const first = lines[0];
  if (!first) return {};
  if (first.text.startsWith("- ")) return readList(lines, indent);
  return KEY.test(first.text) ? readMap(lines, indent) : scalar(takeLine(lines).text, first.number);
}

function readList(lines: Line[], indent: number): YamlValue[] {
  const items: YamlValue[] = [];
  while (lines[0]?.indent === indent && lines[0].text.startsWith("- ")) {
    // Example: '- id: "a"' at indent 6 becomes 'id: "a"' at indent 8, so a following "name:" at
    // indent 8 joins the same map.
    const line = lines[0];
    // The item's first line is on the line of its dash. Without the dash it begins a normal block.
    line.indent += 2;
    line.text = line.text.slice(2);
    items.push(readBlock(lines, line.indent));
  }
  return items;
}

function readMap(lines: Line[], indent: number): YamlMap {
  const map: YamlMap = {};
  while (lines[0]?.indent === indent && !lines[0].text.startsWith("- ")) {
    const line = takeLine(lines);
    const [, rawKey, rest] = KEY.exec(line.text) ?? [];
    if (!rawKey) throw new Error(`line ${line.number}: "${line.text}" is no "key: value"`);
    const key = rawKey.startsWith('"') ? String(JSON.parse(rawKey)) : rawKey;
    if (Object.hasOwn(map, key)) throw new Error(`line ${line.number}: "${key}" stands twice`);
    const next = lines[0];
    if (rest) map[key] = scalar(rest, line.number);
    else if (next && next.indent > indent) map[key] = readBlock(lines, next.indent);
    else throw new Error(`line ${line.number}: "${key}" has no value`);
  }
  return map;
}

function takeLine(lines: Line[]): Line {
  const line = lines.shift();
  if (!line) throw new Error("the document ends too early");
  return line;
}

function scalar(text: string, line: number): YamlValue {
  if (text === "{}") return {};
  if (text.startsWith("[") && text.endsWith("]")) {
    // Quoted items are matched first, so a comma inside quotes does not split them. "[]" has no
    // match and gives an empty list.
    const items = text.slice(1, -1).match(/"(?:[^"\\]|\\.)*"|[^,\s]+/g) ?? [];
    return items.map((item) => scalar(item, line));
  }
  if (text.startsWith('"')) {
    try {
      return String(JSON.parse(text));
    } catch {
      throw new Error(`line ${line}: ${text} is no text in JSON's quotes`);
    }
  }
  if (text === "true" || text === "false") return text === "true";
  // Only plain digits become a number; "1.5" and "-3" stay texts, and so does a quoted "1", which
  // returned earlier.
  return /^\d+$/.test(text) ? Number(text) : text;
}
