import type { McpServerDraft } from "../../../shared/connectors/connector-records.ts";
import { entryTransport } from "../../../shared/connectors/server-entry.ts";
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  parseJson,
  str,
} from "../../../shared/text/json-values.ts";
import { revealed } from "../../text/revealed.ts";
import { recordOf } from "./value-pairs.ts";

/**
 * References to values that an editor would ask for or read from its environment. Here they become ordinary
 * variables.
 */
const FOREIGN_REFERENCE = /\$\{(?:input|env):([^}"]+)\}/g;
const ownReference = (_: string, name: string) => `\${${name.replace(/[^A-Za-z0-9_]+|^(?=\d)/g, "_")}}`;

/** An editor's reference to the project's folder, which is the folder in which a connector's program runs. */
const PROJECT_FOLDER = /\$\{workspace(?:Folder|Root)\}/g;

/**
 * Reads the connectors from a part of a documentation: JSON, a command or an address. Null when the text is none of
 * these.
 */
export function readDefinitions(text: string): McpServerDraft[] | null {
  const definition = text.replace(FOREIGN_REFERENCE, ownReference).replace(PROJECT_FOLDER, ".");
  const document = readLine(definition) ?? parse(definition);
  const [, name = ""] = /\bmcp add-json +([^\s"'-]\S*)/.exec(definition) ?? [];
  return document === undefined ? null : serversIn(name, document);
}

/** The command as it would be written in a terminal, with its folder and variables. */
export function programText({
  command = "",
  args = [],
  env = {},
  cwd,
  variables = {},
}: McpServerDraft): string {
  const isSecret = (value: string) => Object.keys(variables).some((name) => value === `\${${name}}`);
  const settings = Object.entries(env).flatMap(([name, value]) =>
    isSecret(value) ? [] : `${name}=${value}`,
  );
  return revealed([...settings, command, ...args, ...(cwd ? [`(${cwd})`] : [])].join(" "));
}

/**
 * The variables whose stored values would be sent to the connector's address, without those that the definition
 * itself sets.
 */
export function givenTo({ url = "", headers = {}, variables = {} }: McpServerDraft): string[] {
  const texts = [url, ...Object.values(headers)].join("\n");
  const names = [...texts.matchAll(/\$\{([^}:]+)/g)].map(([, name = ""]) => name);
  return [...new Set(names)].filter((name) => !Object.hasOwn(variables, name));
}

/** Splits a command written on one line with its arguments. Only a path may contain spaces. */
export function readCommand(line: string, args: readonly string[]): { command: string; args: string[] } {
  const [first = ""] = line.match(WORDS) ?? [];
  if (/^[^"']*[/\\]/.test(first)) return { command: fromHome(line.trim()), args: [...args] };
  const [command = "", ...words] = wordsOf(line);
  return { command, args: [...words, ...args] };
}

/** A word as a shell takes it, with its quotes. */
const WORD = `(?:"[^"]*"|'[^']*'|[^\\s"'])+`;
const WORDS = new RegExp(WORD, "g");

const wordsOf = (line: string) =>
  (line.match(WORDS) ?? []).map((word) => fromHome(word).replace(/"([^"]*)"|'([^']*)'/g, "$1$2"));

/** No shell will replace what stands for the home folder, but the variable is known. */
const fromHome = (path: string) =>
  path.replace(/^("?)(?:\$HOME|(?<!")~)(?=\/|"?$)/, (_, quote: string) => `${quote}\${HOME}`);

/** Parses JSON as documentation shows it, often without the outer braces and with comments. */
function parse(text: string): JsonRecord | undefined {
  const plain = text
    .replace(/\u00a0/g, " ")
    .replace(/("(?:\\.|[^"\\])*")|\/\/.*|\/\*[\s\S]*?\*\//g, "$1")
    .replace(/("(?:\\.|[^"\\])*")|,(?=\s*(?:[}\]]|$))/g, "$1");
  const inner = plain.slice(plain.indexOf("{"), plain.lastIndexOf("}") + 1);
  const attempts = [plain, `{${plain}}`, inner].map((attempt) => asRecord(parseJson(attempt)));
  return attempts.find((document) => document !== null) ?? undefined;
}

const RUNNER = "(?:npx|pnpx|bunx|uvx|node|python3?|docker|(?:pnpm|yarn) dlx|(?:deno|uv) run)";
/**
 * Matches a connector's own command or address, alone or after another program's command that adds it under a name.
 */
const LINE = new RegExp(
  `^(\\S+ mcp add .*?|(?:\\w+=${WORD} +)*)(?<![^\\s"'])(${RUNNER}(?: +-\\S+)* +[^-\\s].*|https?://.+)$`,
);
/** Any other program may stand only where it can't be taken for something else. */
const ADDED = /^(\S+ mcp add .*?) -- +(.+)$/;
/** Options whose next word is a value, which may be a key. */
const TAKES_VALUE = /^--(?!(?:yes|rm|init|interactive|quiet)$)[\w-]+$/;
const OPTION = new RegExp(` --?\\w[\\w-]*[ =]${WORD}`, "g");

function readLine(text: string): JsonRecord | undefined {
  const line = text
    .replace(/\\\r?\n/g, " ")
    .replace(/^\s*#.*$/gm, "")
    .trim();
  const [, before = "", run] = LINE.exec(line) ?? ADDED.exec(line) ?? [];
  if (run === undefined) return undefined;
  const name = /mcp add +([^\s"'-]\S*)/.exec(before.replace(OPTION, ""))?.[1];
  if (!run.startsWith("http")) {
    const env = wordsOf(before).flatMap((word) => [...word.matchAll(/^(?:--env=)?(\w+)=(.+)$/g)]);
    return {
      name,
      command: wordsOf(run),
      env: Object.fromEntries(env.map(([, key, value]) => [key, value])),
    };
  }
  const headers = [...line.matchAll(/(["'])([\w-]+): *(.*?)\1/g)].map(([, , key, value]) => [key, value]);
  const type = /--transport[ =]sse\b/.test(line) ? "sse" : undefined;
  return { name, type, url: run.split(/\s/)[0], headers: Object.fromEntries(headers) };
}

/** Editors store connectors under different keys, some as a list, some without a name. */
function serversIn(key: string, value: unknown): McpServerDraft[] {
  // Values that an editor asks for may have a field `command`, but are no connectors.
  if (key === "inputs") return [];
  if (Array.isArray(value)) return value.flatMap((item) => serversIn("", item));
  const record = asRecord(value);
  if (!record) return [];
  const program = asRecord(record.command);
  const entry = program ? { ...record, ...program, command: program.path } : record;
  const name = key || str(entry.name);
  const url = asString(entry.url) ?? asString(entry.serverUrl) ?? asString(entry.httpUrl);
  if (url !== null) {
    // The older protocol is rarely named, but its addresses have a common ending.
    const isOlder = entry.type === "sse" || (entry.type === undefined && /\/sse\/?$/.test(url));
    const source = url.replace(/^\w+:\/\/([^/:]*).*$/s, "$1");
    return [draftOf(nameOf(name, source), { ...entry, url, type: isOlder ? "sse" : "http" })];
  }
  const [command = "", ...words] = [entry.command].flat().map(str);
  if (command === "") return Object.entries(record).flatMap(([below, member]) => serversIn(below, member));
  const run = readCommand(command, [...words, ...(asArray(entry.args) ?? []).map(String)]);
  const telling = run.args.filter((_, at) => !TAKES_VALUE.test(run.args[at - 1] ?? ""));
  const source =
    telling.find((word) => /^@?\w[^:=]*\//.test(word)) ?? telling.find((word) => /^[^-]/.test(word));
  const env = entry.env ?? entry.environment;
  return [draftOf(nameOf(name, source ?? run.command), { ...entry, ...run, env, type: "stdio" })];
}

/** The given name in a valid form; without one, a name from the package or address. */
function nameOf(given: string, source: string): string {
  const usable = (text: string) => text.replace(/[^A-Za-z0-9_.:-]+/g, "-").replace(/^-+|-+$/g, "");
  // Removes the version, a file's folders, and the extension or domain ending.
  const words = source.replace(/(?!^)@.*$|^(?:[./~]|\w:).*[\\/]|\.\w+$/g, "").split(/[^A-Za-z0-9]+/);
  const telling = words.filter((word) => !/^(?:|mcp|server|www|api|modelcontextprotocol)$/i.test(word));
  return usable(given.replace(/^.*\//, "")) || telling.join("-") || "connector";
}

function draftOf(name: string, entry: JsonRecord): McpServerDraft {
  const transport = entryTransport(entry);
  const kind = transport === "stdio" ? "env" : "headers";
  const texts = Object.entries(asRecord(entry[kind]) ?? {}).map(([key, value]) => ({
    name: key,
    value: String(value),
  }));
  const { record, variables } = recordOf(kind, name, texts);
  const url = asString(entry.url);
  const command = asString(entry.command);
  const given = asNumber(entry.timeout) ?? 0;
  // Some programs count it in seconds.
  const timeout = given < 1000 ? given * 1000 : given;
  return {
    // All fields are set, so that nothing stays of a connector that is replaced.
    ...{ name, transport, [kind]: record, variables, cwd: fromHome(str(entry.cwd)) },
    timeout: Number.isInteger(timeout) && timeout > 0 ? timeout : null,
    ...(transport === "stdio" && {
      ...(command !== null && { command }),
      args: (asArray(entry.args) ?? []).map(String),
    }),
    ...(transport !== "stdio" && url !== null && { url }),
  };
}
