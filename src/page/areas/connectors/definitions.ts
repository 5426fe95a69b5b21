import type { McpServerDraft } from "../../../shared/connectors/connector-records.ts";
import { entryTransport } from "../../../shared/connectors/server-entry.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { recordOf } from "./value-pairs.ts";

/** The connectors in a piece of JSON, as documentation shows them; null when it is no JSON. */
export function readDefinitions(text: string): McpServerDraft[] | null {
  const document = parse(text);
  if (document === undefined) return null;
  const servers = asRecord(document.mcpServers) ?? asRecord(document.servers) ?? document;
  return Object.entries(servers).flatMap(([name, value]) => {
    const entry = asRecord(value);
    return entry && (asString(entry.url) || asString(entry.command)) ? [draftOf(name, entry)] : [];
  });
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
  const cwd = asString(entry.cwd);
  return {
    ...{ name, transport, [kind]: record, variables },
    ...(transport === "stdio" && {
      ...(command !== null && { command }),
      ...(cwd !== null && { cwd }),
      args: (asArray(entry.args) ?? []).map(String),
    }),
    ...(transport !== "stdio" && url !== null && { url }),
  };
}
