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

/** What an editor would ask for, or take from its environment. Here it is a value like any other. */
const FOREIGN_REFERENCE = /\$\{(?:input|env):([^}"]+)\}/g;
const ownReference = (_: string, name: string) => `\${${name.replace(/[^A-Za-z0-9_]+|^(?=\d)/g, "_")}}`;

/** What an editor calls the project's folder, in which a connector's program runs. */
const PROJECT_FOLDER = /\$\{workspace(?:Folder|Root)\}/g;

/** The connectors in a piece of documentation: JSON, a command or an address. Null when it is none of them. */
export function readDefinitions(text: string): McpServerDraft[] | null {
  const definition = text.replace(FOREIGN_REFERENCE, ownReference).replace(PROJECT_FOLDER, ".");
  const document = readLine(definition) ?? parse(definition);
  return document === undefined ? null : serversIn("", document);
}

/** What would run, with the settings that decide what it does, as one writes it in a terminal. */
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

/** Documentation writes a command with its arguments in one line. Only a path may hold spaces of its own. */
export function readCommand(line: string, args: readonly string[]): { command: string; args: string[] } {
  const [command = "", ...words] = line.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+/g) ?? [];
  if (/^[^"']*[/\\]/.test(command)) return { command: line.trim(), args: [...args] };
  const bare = (word: string) => word.replace(/"([^"]*)"|'([^']*)'/g, "$1$2");
  return { command: bare(command), args: [...words.map(bare), ...args] };
}

/** Documentation often leaves the outer braces out, and explains itself in comments. */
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
/** The connector's own command or address, alone or after what gives it a name in another program. */
const LINE = new RegExp(
  `^(\\S+ mcp add .*?|(?:\\w+=\\S+ +)*)(?<![^\\s"'])(${RUNNER}(?: +-\\S+)* +[^-\\s].*|https?://.+)$`,
);
const OPTION = / --?\w[\w-]*[ =](?:"[^"]*"|'[^']*'|\S+)/g;

function readLine(text: string): JsonRecord | undefined {
  const line = text.replace(/\\\r?\n/g, " ").replace(/^\s*#.*$/gm, "");
  const [, before = "", run] = LINE.exec(line.trim()) ?? [];
  if (run === undefined) return undefined;
  const name = /mcp add +([^\s"'-]\S*)/.exec(before.replace(OPTION, ""))?.[1];
  if (!run.startsWith("http")) {
    const env = [...before.matchAll(/(?<!\S)(\w+)=(\S+)/g)].map(([, key, value]) => [key, value]);
    return { name, command: run, env: Object.fromEntries(env) };
  }
  const headers = [...line.matchAll(/(["'])([\w-]+): *(.*?)\1/g)].map(([, , key, value]) => [key, value]);
  const type = /--transport[ =]sse\b/.test(line) ? "sse" : undefined;
  return { name, type, url: run.split(/\s/)[0], headers: Object.fromEntries(headers) };
}

/** Each editor keeps them below other names, some in a list, some without a name of their own. */
function serversIn(key: string, value: unknown): McpServerDraft[] {
  // What an editor would ask for may name a command, too.
  if (key === "inputs") return [];
  if (Array.isArray(value)) return value.flatMap((item) => serversIn("", item));
  const record = asRecord(value);
  if (!record) return [];
  const program = asRecord(record.command);
  const entry = program ? { ...record, ...program, command: program.path } : record;
  const name = key || str(entry.name);
  const url = asString(entry.url) ?? asString(entry.serverUrl) ?? asString(entry.httpUrl);
  if (url !== null) {
    // The older way is rarely named, but its addresses end alike.
    const isOlder = entry.type === "sse" || (entry.type === undefined && /\/sse\/?$/.test(url));
    const source = url.replace(/^\w+:\/\/([^/:]*).*$/s, "$1");
    return [draftOf(nameOf(name, source), { ...entry, url, type: isOlder ? "sse" : "http" })];
  }
  const [command = "", ...words] = [entry.command].flat().map(str);
  if (command === "") return Object.entries(record).flatMap(([below, member]) => serversIn(below, member));
  const run = readCommand(command, [...words, ...(asArray(entry.args) ?? []).map(String)]);
  const source =
    run.args.find((word) => /^@?\w[^:=]*\//.test(word)) ?? run.args.find((word) => /^[^-]/.test(word));
  const env = entry.env ?? entry.environment;
  return [draftOf(nameOf(name, source ?? run.command), { ...entry, ...run, env, type: "stdio" })];
}

/** The given name as a connector can have it; without one, what its package or address is called. */
function nameOf(given: string, source: string): string {
  const usable = (text: string) => text.replace(/[^A-Za-z0-9_.:-]+/g, "-").replace(/^-+|-+$/g, "");
  // Without a version, a file's folders, and the ending of a file or an address.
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
  const timeout = asNumber(entry.timeout) ?? 0;
  return {
    // Nothing of one that it takes the place of is to stay.
    ...{ name, transport, [kind]: record, variables, cwd: asString(entry.cwd) ?? "" },
    timeout: Number.isInteger(timeout) && timeout > 0 ? timeout : null,
    ...(transport === "stdio" && {
      ...(command !== null && { command }),
      args: (asArray(entry.args) ?? []).map(String),
    }),
    ...(transport !== "stdio" && url !== null && { url }),
  };
}
