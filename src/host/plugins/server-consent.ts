import { createHash } from "node:crypto";
import { entryTransport, type McpServerEntry } from "../../shared/connectors/server-entry.ts";
import { referencedVariables, settingOf } from "../connectors/servers/variables.ts";
import type { PluginServerDecision } from "./registry/registry.ts";

/**
 * A digest of the command or address that a plugin declares. Stored consent depends on it, so it must never be
 * computed differently.
 */
export function mcpEntryHash(entry: McpServerEntry): string {
  const { type, command, args, env, cwd, url, headers } = entry;
  const text = JSON.stringify({
    type: type ?? null,
    command: command ?? null,
    args: args ?? [],
    env: sortedMap(env),
    cwd: cwd ?? null,
    url: url ?? null,
    headers: sortedMap(headers),
  });
  return createHash("sha256").update(text).digest("hex").slice(0, 32);
}

// Sorted by the text "name,value".
const sortedMap = (map: Record<string, string> = {}) => Object.fromEntries(Object.entries(map).sort());

/**
 * A local program may only run if the person has allowed exactly this entry; an address may be used until they
 * refuse. One that gets one of their `secrets` may not change either: the plugin's files can belong to another program,
 * which updates them in place.
 */
export function serverEnabled(
  entry: McpServerEntry,
  stored: PluginServerDecision | undefined,
  secrets: readonly string[] = [],
): boolean {
  if (entryTransport(entry) !== "stdio" && !getsOneOf(secrets, entry)) return stored?.enabled !== false;
  return stored?.enabled === true && stored.entryHash === mcpEntryHash(entry);
}

/** Whether the entry names one of the settings. */
export const getsOneOf = (settings: readonly string[], entry: McpServerEntry) =>
  referencedVariables(JSON.stringify(entry)).some((name) => settings.includes(settingOf(name)));

/** The decisions for a plugin's servers after an update, based on those for the last version. */
export function serverDecisions(
  servers: ReadonlyMap<string, McpServerEntry>,
  previous: Readonly<Record<string, PluginServerDecision>> = {},
): Record<string, PluginServerDecision> {
  const decisions = [...servers].map(([name, entry]) => {
    const stored = Object.hasOwn(previous, name) ? previous[name] : undefined;
    return [name, { enabled: serverEnabled(entry, stored), entryHash: mcpEntryHash(entry) }] as const;
  });
  return Object.fromEntries(decisions);
}
