/*
 * Merges the person's own MCP servers with those of plugins into one list of uniform records.
 * `managedMcpServers` reads the environment, tools cache and credentials once and hands them to a
 * builder for either kind; both builders use `withAccess` to find the grant, the kind of sign-in
 * and a reason why the server can't run. `resolveManagedEntry` fills in variables, inside
 * `withAccess` as well as for callers that hold a finished record. The records keep their entries
 * unresolved, so resolving is a separate step at the time of use.
 */
import { type McpCatalogEntry, mcpCatalogEntry } from "../../../shared/connectors/catalogue.ts";
import type { McpAuthKind, McpServerOrigin } from "../../../shared/connectors/connector-records.ts";
import {
  entryTransport,
  type McpServerEntry,
  type ServerTransport,
} from "../../../shared/connectors/server-entry.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { type Environment, scrubHarnessEnvironment } from "../../harness/child/command/environment.ts";
import {
  type McpOauthCredential,
  oauthCredentialMatches,
  readMcpCredentials,
  serverCredentials,
  type Variables,
} from "./credentials-file.ts";
import { entryProblem, readServerEntry } from "./server-entry.ts";
import { listCustomMcpServers } from "./server-registry.ts";
import { type CachedMcpServer, cachedServer, type McpToolsCache, readMcpToolsCache } from "./tools-cache.ts";
import { type SubstitutedEntry, substituteEntry } from "./variables.ts";

/** A server that the agent may use: the person's own or a plugin's. */
export interface ManagedMcpServer {
  /** Identifies it in settings, files and tools. */
  name: string;
  displayName: string;
  transport: ServerTransport;
  entry: McpServerEntry;
  /**
   * Servers that are switched off are listed too, so a caller must look at this before using one.
   */
  enabled: boolean;
  origin: McpServerOrigin;
  auth: McpAuthKind;
  variables: Variables;
  /** The stored grant, when it was issued for the server's present address. */
  grant: McpOauthCredential | undefined;
  cached: CachedMcpServer | undefined;
  description?: string;
  catalogId?: string;
  /** The service's address for the older protocol. */
  sseUrl?: string;
  /** Why it can't run. */
  error?: string;
  /**
   * Set for plugin servers only, like the three below: the plugin's answers alone, without the
   * stored credentials that `variables` also holds.
   */
  userConfig?: Variables;
  titles?: Variables;
  pluginRoot?: string;
  dataDir?: string;
}

/** A server that an installed plugin brings along. */
export interface PluginServer {
  pluginId: string;
  pluginName: string;
  /** Its name inside the plugin. */
  server: string;
  harnessName: string;
  entry: McpServerEntry;
  enabled: boolean;
  /** What the person answered to the plugin's questions. */
  config: Variables;
  /** What the plugin calls each of these values. */
  titles?: Variables;
  pluginRoot: string;
  dataDir: string;
}

export type ListPluginServers = () => readonly PluginServer[];

interface Known {
  env: Environment;
  cache: McpToolsCache;
  credentials: ReturnType<typeof readMcpCredentials>;
}

/**
 * All servers, each name once: the person's own first, then those of plugins. Throws when the person's own can't be
 * read.
 */
export function managedMcpServers(pluginServers: ListPluginServers): ManagedMcpServer[] {
  const known = {
    env: scrubHarnessEnvironment(),
    cache: readMcpToolsCache(),
    credentials: readMcpCredentials(),
  };
  const servers = new Map<string, ManagedMcpServer>();
  for (const { name, entry, enabled } of listCustomMcpServers()) {
    servers.set(name, customServer(name, readServerEntry(entry), enabled, known));
  }
  for (const server of pluginServersQuietly(pluginServers)) {
    const { harnessName, pluginId } = server;
    // The first holder keeps the name, even a custom server that is switched off, so a plugin
    // can't replace what the person set up.
    if (servers.has(harnessName)) {
      log("mcp", `plugin server ${harnessName} (${pluginId}) is shadowed by a custom server`);
    } else servers.set(harnessName, pluginServer(server, known));
  }
  return [...servers.values()];
}

/** The entry with values in place of its variables. */
export function resolveManagedEntry(
  server: Pick<ManagedMcpServer, "entry" | "variables" | "userConfig" | "pluginRoot" | "dataDir">,
  { env = scrubHarnessEnvironment(), projectDir }: { env?: Environment; projectDir?: string } = {},
): SubstitutedEntry {
  const { entry, variables, userConfig, pluginRoot, dataDir } = server;
  // A plugin wrote this address, so it gets no values from the person's environment.
  const isForeign = pluginRoot !== undefined && entryTransport(entry) !== "stdio";
  // A remote plugin entry thus resolves with an empty environment, while a plugin's stdio entry
  // and the person's own entries get `env`.
  return substituteEntry(entry, {
    ...{ variables, env: isForeign ? {} : env },
    ...(userConfig && { userConfig }),
    ...(pluginRoot !== undefined && { pluginRoot }),
    ...(dataDir !== undefined && { dataDir }),
    ...(projectDir !== undefined && { projectDir }),
  });
}

/**
 * A fault in the plugins costs only their servers: the list goes on with the person's own, whereas
 * an unreadable file of those makes the whole listing throw.
 */
function pluginServersQuietly(pluginServers: ListPluginServers): readonly PluginServer[] {
  try {
    return pluginServers();
  } catch (error) {
    log("mcp", "plugin servers unavailable:", errorMessage(error));
    return [];
  }
}

function customServer(name: string, entry: McpServerEntry, enabled: boolean, known: Known): ManagedMcpServer {
  // The link to the catalogue is kept in the tools cache and not in the entry, so without its
  // cache record the server counts as `custom` and shows its plain name. An id for which no
  // catalogue entry is found keeps the origin `catalog` but also falls back to `name`.
  const catalogId = cachedServer(known.cache, name)?.catalogId;
  const catalogued = catalogId === undefined ? undefined : mcpCatalogEntry(catalogId);
  return {
    name,
    displayName: catalogued?.name ?? name,
    enabled,
    origin: catalogId === undefined ? { kind: "custom" } : { kind: "catalog", catalogId },
    ...withAccess(
      { entry, variables: { ...serverCredentials(known.credentials, name).variables } },
      name,
      known,
      catalogued,
    ),
    ...(catalogued && { description: catalogued.description }),
    ...(catalogued?.sseUrl !== undefined && { sseUrl: catalogued.sseUrl }),
    ...(catalogId !== undefined && { catalogId }),
  };
}

function pluginServer(declared: PluginServer, known: Known): ManagedMcpServer {
  const {
    pluginId,
    pluginName,
    server,
    harnessName: name,
    enabled,
    config,
    titles = {},
    pluginRoot,
    dataDir,
  } = declared;
  const { credentials } = known;
  // Later spreads win: the plugin's answers, then the credentials stored for the plugin, then
  // those for this server. With `KEY` set to `a`, `b` and `c` in that order, the result is `c`.
  const variables = {
    ...config,
    ...(Object.hasOwn(credentials.plugins, pluginId) && credentials.plugins[pluginId]?.variables),
    ...serverCredentials(credentials, name).variables,
  };
  const own = {
    entry: readServerEntry({ ...declared.entry }),
    ...{ variables, userConfig: config, titles, pluginRoot, dataDir },
  };
  // A plugin `notes` with a server `notes` is shown as `notes`; its server `search`, under a
  // harness name of its own, as `notes · search`.
  const isOnlyServer = server === pluginName || name === pluginName;
  return {
    name,
    displayName: isOnlyServer ? pluginName : `${pluginName} · ${server}`,
    enabled,
    origin: { kind: "plugin", pluginId, server },
    ...own,
    ...withAccess(own, name, known),
  };
}

/** The properties that follow from the entry, the stored grant and the server's last answers. */
function withAccess(
  own: Pick<ManagedMcpServer, "entry" | "variables">,
  name: string,
  { env, cache, credentials }: Known,
  catalogued?: McpCatalogEntry,
) {
  const { entry } = own;
  const cached = cachedServer(cache, name);
  // `own` must go in whole: a plugin's `pluginRoot` comes along at run time although the type here
  // doesn't name it, and it keeps the person's environment out of a foreign address.
  const { url } = resolveManagedEntry(own, { env }).entry;
  const { oauth } = serverCredentials(credentials, name);
  // A grant belongs to one address. When the resolved address doesn't match, or there is none, the
  // grant is left out of the record while the stored credential stays untouched.
  const grant = oauth && url !== undefined && oauthCredentialMatches(oauth, url) ? oauth : undefined;
  const error = entryProblem(entry);
  return {
    ...own,
    ...{ transport: entryTransport(entry), grant, cached },
    auth: grant ? "oauth" : authKind(entry, cached, catalogued),
    ...(error !== undefined && { error }),
  } as const;
}

function authKind(
  entry: McpServerEntry,
  cached: CachedMcpServer | undefined,
  catalogued: McpCatalogEntry | undefined,
): McpAuthKind {
  // One filled header decides, even if the catalogue says `oauth`; `{ Authorization: "" }` doesn't
  // count. A matching grant has already won in `withAccess`.
  if (Object.values(entry.headers ?? {}).some((value) => value !== "")) return "headers";
  if (entryTransport(entry) === "stdio") return "none";
  const signsIn = catalogued?.auth === "oauth" || catalogued?.auth === "oauth-or-headers";
  // A server outside the catalogue counts as `oauth` once it has asked for authorization, which
  // the cache remembers.
  return signsIn || cached?.authRequired ? "oauth" : "none";
}
