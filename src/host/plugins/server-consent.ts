import { createHash } from "node:crypto";
import { entryTransport, type McpServerEntry } from "../../shared/connectors/server-entry.ts";
import type { PluginServerDecision } from "./registry/registry.ts";

/**
 * Stands for exactly this command, or this address, as the plugin declares it. Consent is stored under it, so its text
 * must never change.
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

// Sorted as "name,value".
const sortedMap = (map: Record<string, string> = {}) => Object.fromEntries(Object.entries(map).sort());

/** A program on this machine runs only when the person allowed it just as it is now; an address until they refuse. */
export function serverEnabled(entry: McpServerEntry, stored: PluginServerDecision | undefined): boolean {
  if (entryTransport(entry) !== "stdio") return stored?.enabled !== false;
  return stored?.enabled === true && stored.entryHash === mcpEntryHash(entry);
}

/** What holds for the servers of a plugin from now on, after what was decided about its last version. */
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
