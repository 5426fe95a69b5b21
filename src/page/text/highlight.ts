/*
 * Colours code by running highlight.js with an emitter that gathers runs of text per line instead
 * of building HTML. A language name or file extension is first resolved to a grammar, which is
 * registered on first use; then the code is highlighted and the lines are taken from the emitter.
 * Unknown languages, very long code and code with a very long line come back as plain lines in the
 * same shape.
 */
import type { Emitter, LanguageFn } from "highlight.js";
import core from "highlight.js/lib/core";
import bash from "highlight.js/lib/languages/bash";
import c from "highlight.js/lib/languages/c";
import cpp from "highlight.js/lib/languages/cpp";
import csharp from "highlight.js/lib/languages/csharp";
import css from "highlight.js/lib/languages/css";
import dart from "highlight.js/lib/languages/dart";
import diff from "highlight.js/lib/languages/diff";
import dockerfile from "highlight.js/lib/languages/dockerfile";
import elixir from "highlight.js/lib/languages/elixir";
import go from "highlight.js/lib/languages/go";
import graphql from "highlight.js/lib/languages/graphql";
import ini from "highlight.js/lib/languages/ini";
import java from "highlight.js/lib/languages/java";
import javascript from "highlight.js/lib/languages/javascript";
import json from "highlight.js/lib/languages/json";
import kotlin from "highlight.js/lib/languages/kotlin";
import less from "highlight.js/lib/languages/less";
import lua from "highlight.js/lib/languages/lua";
import makefile from "highlight.js/lib/languages/makefile";
import markdown from "highlight.js/lib/languages/markdown";
import perl from "highlight.js/lib/languages/perl";
import php from "highlight.js/lib/languages/php";
import powershell from "highlight.js/lib/languages/powershell";
import python from "highlight.js/lib/languages/python";
import ruby from "highlight.js/lib/languages/ruby";
import rust from "highlight.js/lib/languages/rust";
import scala from "highlight.js/lib/languages/scala";
import scss from "highlight.js/lib/languages/scss";
import sql from "highlight.js/lib/languages/sql";
import swift from "highlight.js/lib/languages/swift";
import typescript from "highlight.js/lib/languages/typescript";
import xml from "highlight.js/lib/languages/xml";
import yaml from "highlight.js/lib/languages/yaml";
import { MOST_COLOURED, plainLines, type Run } from "./code-lines.ts";

/**
 * The keys are the names under which grammars get registered. The values of the aliases must be
 * among them, or that alias yields plain text.
 */
const LANGUAGES: Record<string, LanguageFn> = {
  bash,
  c,
  cpp,
  csharp,
  css,
  dart,
  diff,
  dockerfile,
  elixir,
  go,
  graphql,
  ini,
  java,
  javascript,
  json,
  kotlin,
  less,
  lua,
  makefile,
  markdown,
  perl,
  php,
  powershell,
  python,
  ruby,
  rust,
  scala,
  scss,
  sql,
  swift,
  typescript,
  xml,
  yaml,
};

/** Other names for languages in code blocks, and file extensions. */
const ALIASES: Record<string, string> = {
  bat: "powershell",
  cc: "cpp",
  cjs: "javascript",
  conf: "ini",
  cs: "csharp",
  env: "ini",
  ex: "elixir",
  exs: "elixir",
  gql: "graphql",
  h: "c",
  hpp: "cpp",
  htm: "xml",
  html: "xml",
  js: "javascript",
  jsonc: "json",
  jsx: "javascript",
  kt: "kotlin",
  kts: "kotlin",
  md: "markdown",
  mjs: "javascript",
  mk: "makefile",
  mts: "typescript",
  patch: "diff",
  pl: "perl",
  ps1: "powershell",
  py: "python",
  rb: "ruby",
  rs: "rust",
  sh: "bash",
  shell: "bash",
  svg: "xml",
  toml: "ini",
  ts: "typescript",
  tsx: "typescript",
  vue: "xml",
  yml: "yaml",
  zsh: "bash",
};

/**
 * Keys are scope names of the library. A dotted key wins over its first part, so "meta.keyword" is
 * "key" although "meta" is "note".
 */
const TONES: Record<string, Run["tone"]> = {
  keyword: "key",
  literal: "key",
  "variable.language": "key",
  "meta.keyword": "key",
  "selector-tag": "key",
  tag: "key",
  deletion: "number",
  built_in: "name",
  title: "name",
  "title.function": "name",
  "title.class": "name",
  name: "name",
  attr: "name",
  attribute: "name",
  property: "name",
  section: "name",
  type: "name",
  "selector-class": "name",
  "selector-id": "name",
  string: "string",
  regexp: "string",
  addition: "string",
  "char.escape": "string",
  code: "string",
  number: "number",
  symbol: "number",
  bullet: "number",
  comment: "note",
  quote: "note",
  meta: "note",
  doctag: "note",
};

/** Collects the highlighter's output as lines; by itself it would produce HTML. */
class LineEmitter implements Emitter {
  readonly lines: Run[][] = [[]];
  /**
   * The tones of the scopes now open, innermost last.
   */
  readonly #tones: Run["tone"][] = [];

  startScope(scope: string): void {
    // Tries the full scope, then the part before the first dot, then the enclosing tone:
    // "title.function.invoked" falls back to "title", and an unlisted scope inside a string stays
    // "string". Something is pushed even for unknown scopes, since endScope pops once for each.
    this.#tones.push(TONES[scope] ?? TONES[scope.split(".")[0] ?? ""] ?? this.#tones.at(-1) ?? "");
  }
  endScope(): void {
    this.#tones.pop();
  }
  // The library also calls these two methods by their older names.
  openNode(scope: string): void {
    this.startScope(scope);
  }
  closeNode(): void {
    this.endScope();
  }
  addText(text: string): void {
    const tone = this.#tones.at(-1) ?? "";
    // A line break ends the current line but not the tone, so a comment over three lines gives
    // three lines with a "note" run each. Empty parts add no run, which leaves an empty line as an
    // empty array, as in plainLines.
    for (const [index, part] of text.split("\n").entries()) {
      if (index > 0) this.lines.push([]);
      if (part !== "") this.lines.at(-1)?.push({ text: part, tone });
    }
  }
  __addSublanguage(inner: Emitter): void {
    if (!(inner instanceof LineEmitter)) return;
    // Embedded code may begin in the middle of a line, so its first line continues the current one
    // and the others follow. Its last line then stays open for the text after it.
    const [first = [], ...others] = inner.lines;
    this.lines.at(-1)?.push(...first);
    this.lines.push(...others);
  }
  finalize(): void {}
  /**
   * The library asks for HTML with each result; the lines are read from the emitter instead.
   */
  toHTML(): string {
    return "";
  }
}

/**
 * An instance of its own, so that the emitter set here does not affect other users of the library.
 */
const highlighter = core.newInstance();
highlighter.configure({ __emitter: LineEmitter });

/** Longer lines are data. The rules of some languages look at all that follows from each character of a line. */
const LONGEST_LINE = 2000;

/** The coloured lines of code. `language` is the name of a language or a file extension. */
export function highlightedLines(code: string, language: string): Run[][] {
  // Must come before the highlighting, as it also registers the grammar; the library throws for a
  // language it does not know.
  const name = languageName(language);
  const isData = code.length > MOST_COLOURED || code.split("\n").some(({ length }) => length > LONGEST_LINE);
  if (!name || isData) return plainLines(code);
  // Without ignoreIllegals, the library would give up at the first piece that breaks the grammar,
  // which is common in unfinished code.
  const { _emitter: emitter } = highlighter.highlight(code, { language: name, ignoreIllegals: true });
  return emitter instanceof LineEmitter ? emitter.lines : plainLines(code);
}

function languageName(language: string): string | undefined {
  const wanted = language.toLowerCase();
  const name = ALIASES[wanted] ?? wanted;
  // Only own keys count, so a word such as "constructor" does not find an inherited member. "TS"
  // becomes "ts", then "typescript", which is found.
  const define = Object.hasOwn(LANGUAGES, name) ? LANGUAGES[name] : undefined;
  if (!define) return undefined;
  // Languages are registered when needed, since all at once would delay the first paint.
  if (!highlighter.getLanguage(name)) highlighter.registerLanguage(name, define);
  return name;
}
