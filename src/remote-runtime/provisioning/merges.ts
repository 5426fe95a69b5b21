import { createHash } from "node:crypto";
import { join } from "node:path";
import type { McpCredentialsFile } from "../../host/connectors/servers/credentials-file.ts";
import type { McpConfiguration } from "../../host/connectors/servers/server-registry.ts";
import type { HarnessProvider, HarnessProviderRegistry } from "../../host/models/custom-providers.ts";
import { pluginCacheDir } from "../../host/plugins/registry/plugin-folders.ts";
import { compareUnits, MAX_PLUGINS, type PluginRegistry } from "../../host/plugins/registry/registry.ts";
import type { RemoteCredentials, RemoteToolPayload } from "../../host/remote/provisioning/payload.ts";
import { variableMap } from "../../host/remote/provisioning/portable-server.ts";
import { withoutCredential } from "../../host/settings/settings-file.ts";
import { MAX_JSON_FILE_BYTES } from "../../host/state/json-file.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asString, type JsonRecord } from "../../shared/text/json-values.ts";

// Computes the new content of the state files, once before anything is written and again under each file's lock.

const MAX_PROVIDERS = 32;
const MAX_SERVERS = 64;
const MAX_CREDENTIAL_ENTRIES = 256;

/** The folder of a plugin sent by a desktop. */
export const pluginDestination = (root: string, id: string) =>
  join(pluginCacheDir(root), "remote", createHash("sha256").update(id).digest("hex").slice(0, 24));

/**
 * Merges the sent providers into the stored ones. Fields that were not sent stay, except a key whose address has
 * changed.
 */
export function mergedProviders(
  registry: HarnessProviderRegistry,
  incoming: readonly HarnessProvider[],
): HarnessProviderRegistry {
  const providers = new Map(registry.providers.map((provider) => [provider.id, provider]));
  for (const provider of incoming) {
    const stored = providers.get(provider.id);
    const isSamePlace = stored?.baseUrl === provider.baseUrl;
    providers.set(provider.id, isSamePlace ? { ...stored, ...provider } : provider);
  }
  if (providers.size > MAX_PROVIDERS) {
    throw new Error(
      t("O limite de provedores remotos foi atingido.", "The remote provider limit was reached."),
    );
  }
  return fitting({ ...registry, providers: [...providers.values()] });
}

export function mergedPlugins(
  registry: PluginRegistry,
  incoming: RemoteToolPayload["plugins"],
  root: string,
): PluginRegistry {
  const plugins = { ...registry.plugins };
  for (const { id, entry } of incoming) plugins[id] = { ...entry, installPath: pluginDestination(root, id) };
  if (Object.keys(plugins).length > MAX_PLUGINS) {
    throw new Error(t("O limite de plugins remotos foi atingido.", "The remote plugin limit was reached."));
  }
  return fitting({ ...registry, plugins });
}

export function mergedServers(
  configuration: McpConfiguration,
  incoming: RemoteToolPayload["mcpServers"],
): McpConfiguration {
  const names = new Set(incoming.map(({ name }) => name));
  const servers = { ...configuration.mcpServers };
  for (const { name, entry } of incoming) {
    const { enabled: _, ...stored } = entry;
    servers[name] = stored;
  }
  if (Object.keys(servers).length > MAX_SERVERS) {
    throw new Error(
      t("O limite de servidores MCP remotos foi atingido.", "The remote MCP server limit was reached."),
    );
  }
  const { disabledServers = [], enabledServers = [], ...others } = configuration;
  const withoutIncoming = (list: readonly string[]) => list.filter((name) => !names.has(name));
  const off = incoming.flatMap(({ name, enabled }) => (enabled ? [] : name));
  const disabled = [...withoutIncoming(disabledServers), ...off].sort(compareUnits);
  const enabled = withoutIncoming(enabledServers);
  return fitting({
    ...others,
    mcpServers: servers,
    ...(disabled.length > 0 && { disabledServers: disabled }),
    ...(enabled.length > 0 && { enabledServers: enabled }),
  });
}

export function mergedCredentials(
  file: McpCredentialsFile,
  incoming: RemoteCredentials | undefined,
): McpCredentialsFile {
  const servers = { ...file.servers };
  const plugins = { ...file.plugins };
  for (const [name, { variables }] of Object.entries(incoming?.servers ?? {})) {
    const stored = servers[name];
    servers[name] = { ...stored, variables: variableMap({ ...stored?.variables, ...variables }) };
  }
  for (const [id, { variables }] of Object.entries(incoming?.plugins ?? {})) {
    plugins[id] = { variables: variableMap({ ...plugins[id]?.variables, ...variables }) };
  }
  if (Object.keys(servers).length + Object.keys(plugins).length > MAX_CREDENTIAL_ENTRIES) {
    throw new Error(
      t("O limite de credenciais remotas foi atingido.", "The remote credential limit was reached."),
    );
  }
  return fitting({ ...file, servers, plugins });
}

/**
 * Removes the credentials of servers and plugins that have changed: they were given to the old ones, not to others
 * with the same name.
 */
export function withoutCredentialsOf(
  file: McpCredentialsFile,
  changed: Readonly<Record<"servers" | "plugins", ReadonlySet<string>>>,
): McpCredentialsFile {
  const kept = <Entry>(entries: Record<string, Entry>, gone: ReadonlySet<string>) =>
    Object.fromEntries(Object.entries(entries).filter(([name]) => !gone.has(name)));
  return {
    ...file,
    servers: kept(file.servers, changed.servers),
    plugins: kept(file.plugins, changed.plugins),
  };
}

/** Merges the settings. A lent account is never stored. */
export function mergedSettings(
  stored: Readonly<JsonRecord>,
  { gateway, transientGateway }: Pick<RemoteToolPayload, "gateway" | "transientGateway">,
): JsonRecord {
  const baseUrl = gateway?.baseUrl ?? transientGateway?.baseUrl;
  const known = asString(stored.baseUrl);
  const isMoved = known !== null && known !== baseUrl;
  return fitting({
    ...(gateway || isMoved ? withoutCredential(stored) : stored),
    baseUrl,
    ...(gateway && { apiKey: gateway.apiKey }),
  });
}

function fitting<Document extends object>(document: Document): Document {
  if (Buffer.byteLength(`${JSON.stringify(document, null, 2)}\n`) <= MAX_JSON_FILE_BYTES) return document;
  throw new Error(
    t(
      "A configuração remota mesclada excede o limite de armazenamento.",
      "The merged remote configuration exceeds the storage limit.",
    ),
  );
}
