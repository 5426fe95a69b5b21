import type { McpServerDraft } from "../../../shared/connectors/connector-records.ts";
import { entryTransport } from "../../../shared/connectors/server-entry.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { revealed } from "../../text/revealed.ts";
import { recordOf } from "./value-pairs.ts";

/** What an editor would ask for, or take from its environment. Here it is a value like any other. */
const FOREIGN_REFERENCE = /\$\{(?:input|env):([^}"]+)\}/g;
const ownReference = (_: string, name: string) => `\${${name.replace(/[^A-Za-z0-9_]+|^(?=\d)/g, "_")}}`;

/** The connectors in a piece of JSON, as documentation shows them; null when it is no JSON. */
export function readDefinitions(text: string): McpServerDraft[] | null {
  const document = parse(text.replace(FOREIGN_REFERENCE, ownReference));
  if (document === undefined) return null;
  const servers = asRecord(document.mcpServers) ?? asRecord(document.servers) ?? document;
  return Object.entries(servers).flatMap(([name, value]) => {
    const entry = asRecord(value);
    return entry && (asString(entry.url) || asString(entry.command)) ? [draftOf(name, entry)] : [];
  });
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

/** Documentation often leaves the outer braces out. */
function parse(text: string): JsonRecord | undefined {
  for (const attempt of [text, `{${text.trim().replace(/,$/, "")}}`]) {
    try {
      const document = asRecord(JSON.parse(attempt));
      if (document) return document;
    } catch {
      // The next attempt may succeed.
    }
  }
  return undefined;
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
