/*
 * Remembers on disk what servers last answered, so that their tools are known without asking
 * again. Reading rebuilds the records from checked parts and gives an empty cache when the stored
 * version differs. `rememberTools`, `setMcpServerMeta` and `forgetTools` change the file through
 * `updateMcpToolsCache`, which reads, changes and writes under one lock.
 */
import { join } from "node:path";
import type { McpToolInfo } from "../../../shared/connectors/connector-records.ts";
import { asRecord, asString, str } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { readJson, withJsonFileLock, writeJson } from "../../state/json-file.ts";
import { storeRoot } from "../../state/state-directory.ts";
import { boundedTools } from "./tool-list.ts";

const MCP_TOOLS_CACHE_VERSION = 1;
const MAX_CACHED_SERVERS = 128;

/** What is known of a server from its last answers. */
export interface CachedMcpServer {
  tools: McpToolInfo[];
  /** When it last listed its tools; "" if it never has. */
  probedAt: string;
  /** The entry of the catalogue that the server was made from. */
  catalogId?: string;
  /** The server has asked for authorization. */
  authRequired?: true;
}

export interface McpToolsCache {
  version: typeof MCP_TOOLS_CACHE_VERSION;
  servers: Record<string, CachedMcpServer>;
}

const cacheFile = (root: string) => join(root, "mcp-tools.json");

export function readMcpToolsCache(root = storeRoot()): McpToolsCache {
  const cache: McpToolsCache = { version: MCP_TOOLS_CACHE_VERSION, servers: {} };
  const stored = asRecord(readJson(cacheFile(root)));
  // Another version counts as no cache at all, and the next update then writes over it.
  if (stored?.version !== MCP_TOOLS_CACHE_VERSION) return cache;
  const entries = Object.entries(asRecord(stored.servers) ?? {}).flatMap(([name, value]) => {
    const server = asRecord(value);
    return server ? [[name, server] as const] : [];
  });
  for (const [name, server] of entries.slice(0, MAX_CACHED_SERVERS)) {
    const catalogId = asString(server.catalogId);
    cache.servers[name] = {
      tools: boundedTools(server.tools),
      probedAt: str(server.probedAt),
      ...(catalogId !== null && { catalogId }),
      ...(server.authRequired === true && { authRequired: true }),
    };
  }
  return cache;
}

export const cachedServer = ({ servers }: McpToolsCache, name: string): CachedMcpServer | undefined =>
  Object.hasOwn(servers, name) ? servers[name] : undefined;

/** Stores the result of asking a server for its tools. After a failure the known tools stay. */
export function rememberTools(
  name: string,
  result: { ok: boolean; tools: McpToolInfo[]; authRequired: boolean },
  root?: string,
): void {
  // `authRequired` is taken out first, so that it comes back only when `asks` is true.
  changeServer(name, root, ({ authRequired, ...server }) => {
    const seen = result.ok ? { tools: result.tools, probedAt: new Date().toISOString() } : {};
    // A success without a demand clears the flag. A failure keeps it, since a server that merely
    // couldn't be reached has not withdrawn its demand.
    const asks = result.authRequired || (!result.ok && authRequired);
    return { ...server, ...seen, ...(asks && { authRequired: true }) };
  });
}

/** Sets the given fields; null and false remove a field. */
export function setMcpServerMeta(
  name: string,
  meta: { catalogId?: string | null; authRequired?: boolean },
  root?: string,
): void {
  changeServer(name, root, (server) => {
    const changed = { ...server };
    // A field left undefined stays as it is; an empty `catalogId` changes nothing either.
    if (meta.catalogId === null) delete changed.catalogId;
    else if (meta.catalogId) changed.catalogId = meta.catalogId;
    if (meta.authRequired === false) delete changed.authRequired;
    else if (meta.authRequired) changed.authRequired = true;
    return changed;
  });
}

/**
 * Removes the whole record, and with it the catalogue id and the authorization flag, not just the
 * tools.
 */
export function forgetTools(name: string, root?: string): void {
  updateMcpToolsCache(root, (servers) => {
    delete servers[name];
  });
}

function changeServer(
  name: string,
  root: string | undefined,
  change: (server: CachedMcpServer) => CachedMcpServer,
): void {
  updateMcpToolsCache(root, (servers) => {
    // An unknown server starts with no tools, so a catalogue id can be stored before the first
    // answer.
    const known = Object.hasOwn(servers, name) ? servers[name] : undefined;
    servers[name] = change(known ?? { tools: [], probedAt: "" });
  });
}

function updateMcpToolsCache(
  root = storeRoot(),
  update: (servers: Record<string, CachedMcpServer>) => void,
): void {
  const file = cacheFile(root);
  withJsonFileLock(file, () => {
    const cache = readMcpToolsCache(root);
    update(cache.servers);
    // A failed write is logged and not thrown, so the caller goes on without the change.
    if (!writeJson(file, cache)) log("mcp", "could not write the tools cache");
  });
}
