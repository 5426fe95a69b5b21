/*
 * Checks the way from a written text to what the page shows: Markdown read into blocks, lines
 * compared and coloured, hidden characters made visible. Where no fixed result is written out, a
 * growing text is compared with a full reading, and coloured runs are joined again and compared
 * with their code. Huge or deeply nested input has to give a quick result or fall back to plain
 * text.
 */
import type { Token, Tokens } from "marked";
import { expect, test } from "vitest";
import { NOTHING_READ, type Reading, readBlocks, readOn } from "./blocks.ts";
import { changeOf } from "./change.ts";
import { drawable } from "./drawable.ts";
import { highlightedLines } from "./highlight.ts";
import { revealed } from "./revealed.ts";

const AWKWARD = [
  "# Title\n\ntext\nmore\n===\n\n- a\n- b\n\n  still b\n\n1. one\n\n2. two\n3. three\n\nend",
  "```ts\nconst a = 1;\n\n\nconst b = `x`;\n```\n\nafter\n\n> quote\nlazy\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\ndone",
  "| a | b |\n|:--|---|\n| 1 | 2 |\n| 3 |\n| `5` | 6 |\n7\n| 8 | **9** |\n| 10 | 11 | 12 |\n\nend\n\n- a\n- b\n- c\n- d\n- e\n\n---\n\nend",
  "7) a\n8) b\n\n   c\n9) d\n1) e\n\n1) [ ] f\n1) [x] g\n1. h\n\n* a\n* b\n* c\n* d\n  * e\n* f\n* g\n\n* h\n***",
  "Then:\n$$\na\n+ b\n- c\n= 1\n$$\nso **$a_1$ is**\n\n\\[ x^2\n+ y \\]\n\n$$\na\n\n+ b\n\n+ c\n\nend",
  "    code\n\n\n    more\n\ntext\n***\n* x\n\n\n* y\n\n<div>\n\nx\n\n</div>\n\n**half",
];

test("reading a growing text block by block gives what reading it whole gives", () => {
  for (const text of AWKWARD) {
    let reading = NOTHING_READ;
    // Growing by one character also stops inside markers such as a half-typed code fence. Each
    // step builds on the reading before it, so a block settled too early shows up here.
    for (let end = 1; end <= text.length; end++) {
      reading = readOn(reading, text.slice(0, end));
      expect(reading.blocks).toEqual(readBlocks(text.slice(0, end)).blocks);
    }
  }
});

test.each([
  ["table", "| a | b |\n|---|---|\n", "| 1 | 2 |\n", (block: Token) => (block as Tokens.Table).rows],
  ["list", "- a\n\n", "- b\n", (block: Token) => (block as Tokens.List).items],
])("the rows and items of a growing %s are read once", (_, head, line, partsOf) => {
  const before = readOn(NOTHING_READ, head + line.repeat(50));
  const after = readOn(before, before.text + line);
  const parts = ({ blocks }: Reading) => partsOf(blocks[0] as Token);
  expect(parts(after).length).toBe(parts(before).length + 1);
  // Compared by identity, since equal content would also come from reading everything again. The
  // new part differs in any case, having no counterpart before, which leaves room for eight others
  // to be read again.
  expect(parts(after).filter((part, index) => part !== parts(before)[index]).length).toBeLessThan(10);
});

test("a text that cannot be read or drawn for its depth is shown as it stands", () => {
  const cell = `| ${"*".repeat(200)}a${"*".repeat(200)} |`;
  const texts = [">".repeat(20_000), `${">".repeat(900)} x`, `${"- ".repeat(200)}x`, `${cell}\n|-|\n${cell}`];
  for (const text of texts) {
    expect(readBlocks(text).blocks).toEqual([{ type: "text", raw: text, text }]);
  }
});

test.each([
  ["a log behind a list's item", `- first\n- a\n${" a\n".repeat(60_000)}`, ["list", "paragraph"]],
  [
    "a wide table of short rows",
    `${"|a".repeat(3000)}|\n${"|-".repeat(3000)}|\n${"x\n".repeat(3000)}`,
    ["paragraph"],
  ],
  ["signs without end", "*a_".repeat(6600), ["paragraph"]],
  ["formulas between code", "$$```\n```\n".repeat(3000), ["paragraph", "code"]],
  ["formulas without end", `a\n${"\\[ a\n".repeat(20_000)}`, ["paragraph"]],
])("%s is read at once", (_, text, types) => {
  const begun = performance.now();
  expect([...new Set(readBlocks(text).blocks.map(({ type }) => type))]).toEqual(types);
  expect(performance.now() - begun).toBeLessThan(1000);
});

test("an address without end that many links refer to leads nowhere", () => {
  const [, , line] = readBlocks(
    `[a]: http://a.example/${"b".repeat(100_000)}\n\n${"[a] ".repeat(100)}`,
  ).blocks;
  expect((line as Tokens.Paragraph).tokens[0]).toMatchObject({ type: "link", text: "a", href: "" });
});

test.each([
  ["accents", "\u0301"],
  ["accents between invisible signs", "\u0301\u200c"],
  ["skin tones", "🏽"],
])("a letter keeps what joins it, but not thousands of %s", (_, joining) => {
  const [family, vietnamese] = ["👩🏽‍❤️‍💋‍👨🏽", "e\u0323\u0302"];
  // With the `u` flag a dot matches a whole code point, so a skin tone counts as one although it
  // takes two UTF-16 units. Ten signs remain, while the accents of the first letter and the joined
  // family stay complete.
  expect(drawable(`${vietnamese}${family}u${joining.repeat(5000)}!`)).toMatch(
    new RegExp(`^${vietnamese}${family}u.{10}!$`, "u"),
  );
});

test("links side by side don't give one letter thousands of accents", () => {
  expect(drawable(`${"\u0301\u200c".repeat(400)}!`)).toBe("\u0301\u200c!");
});

test("formulas stay as they were written", () => {
  const spoken = (text: string) => {
    // Joins only the innermost texts, so signs read as emphasis vanish. A formula whose `_` or `*`
    // was taken for emphasis would come out changed.
    const textOf = (token: Token): string =>
      "tokens" in token && token.tokens ? token.tokens.map(textOf).join("") : (token as Tokens.Text).text;
    return readBlocks(text).blocks.map((block) => `${block.type}: ${textOf(block)}`);
  };
  // Amounts such as `R$ 5` must not begin a formula. A bracketed `\[x\]` with words after it is
  // ordinary text and loses its backslashes, unlike one that stands alone.
  const cases = {
    "So:\n$$\na \\\\\n+ b\n$$\nend": ["paragraph: So:", "code: $$\na \\\\\n+ b\n$$", "paragraph: end"],
    "\\begin{align}\na &= b \\\\\n\\end{align}": ["code: \\begin{align}\na &= b \\\\\n\\end{align}"],
    "\\[ \\int x\\,dx \\]": ["code: \\[ \\int x\\,dx \\]"],
    "**where $\\hat{a}_i\\,b_i$** and \\(2*x^2*y\\)": [
      "paragraph: where $\\hat{a}_i\\,b_i$ and \\(2*x^2*y\\)",
    ],
    "R$ 5 or *US$ 10*, \\[done\\] and `$a_b$`": ["paragraph: R$ 5 or US$ 10, [done] and $a_b$"],
    "\\[x\\] a box": ["paragraph: [x] a box"],
  };
  for (const [text, shown] of Object.entries(cases)) expect(spoken(text)).toEqual(shown);
});

test("nothing in a command can hide what it does", () => {
  // Pairs of a command and what is shown of it. In the fourth, 61 line breaks split into 62 parts,
  // and taking off the two outer ones gives 60 empty lines. A carriage return is dropped before a
  // line break but shown where it stands alone.
  const cases = [
    ["echo 'é 日本 👩‍💻 ✔️'\r\n\tls", "echo 'é 日本 👩‍💻 ✔️'\n\tls"],
    ["rm \u202egpj.x\u202c", "rm ‹U+202E›gpj.x‹U+202C›"],
    ["ls\r\u001b[2Krm\u00a0\u{e0041}x", "ls‹U+000D›‹U+001B›[2Krm‹U+00A0›‹U+E0041›x"],
    [`ls${"\n ".repeat(60)}\nrm x`, "ls\n‹60 linhas vazias›\nrm x"],
    [`ls;${"\t".repeat(900)}rm x`, "ls; ‹900 espaços› rm x"],
  ];
  expect(cases.map(([command = ""]) => revealed(command))).toEqual(cases.map(([, shown]) => shown));
});

test("an edit is told line by line, however different the texts are", () => {
  const change = changeOf({ before: "a\nb\nc\n", after: "a\nx\ny\nc\n" });
  expect(change.lines.map(({ kind, number, text }) => `${kind} ${number} ${text}`)).toEqual([
    "same 1 a",
    "removed 2 b",
    "added 2 x",
    "added 3 y",
    "same 4 c",
  ]);
  const lines = Array.from({ length: 4000 }, (_, line) => `line ${line}`);
  // Of 4000 different lines in reverse, no two keep their order, so at most one can stay and at
  // least 3999 are added.
  const turned = changeOf({ before: lines.join("\n"), after: lines.toReversed().join("\n") });
  expect(turned.added).toBeGreaterThan(3000);
});

test("colours never change the code", () => {
  const code = "const a = `x`;\n/* two\n   lines */\nlet b: Map<string, number>;\n\n";
  const lines = highlightedLines(code, "ts");
  expect(lines.map((runs) => runs.map(({ text }) => text).join("")).join("\n")).toBe(code);
  expect(lines[2]).toEqual([{ text: "   lines */", tone: "note" }]);
  const page = "<style>\nb { color: red }\n</style>\n<p>x</p>";
  const html = highlightedLines(page, "html");
  expect(html.map((runs) => runs.map(({ text }) => text).join("")).join("\n")).toBe(page);
  // Plain objects inherit `constructor`, so looking up a language by that name could find a
  // function instead of nothing.
  expect(highlightedLines("x", "constructor")).toEqual([[{ text: "x", tone: "" }]]);
  // Colouring it would take seconds.
  const data = "0x".repeat(19_000);
  expect(highlightedLines(data, "ini")).toEqual([[{ text: data, tone: "" }]]);
});
