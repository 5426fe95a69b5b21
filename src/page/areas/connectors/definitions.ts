import type { McpServerDraft } from "../../../shared/connectors/connector-records.ts";
import { entryTransport } from "../../../shared/connectors/server-entry.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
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
