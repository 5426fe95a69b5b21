import { createHash } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import {
  readMcpCredentialsResult,
  updateMcpCredentials,
} from "../../host/connectors/servers/credentials-file.ts";
import {
  listCustomMcpServers,
  mcpFilePath,
  readMcpFile,
  updateMcpFile,
} from "../../host/connectors/servers/server-registry.ts";
import { harnessProvidersFile, readHarnessProviderRegistry } from "../../host/models/custom-providers.ts";
import { inspectPlugin } from "../../host/plugins/package/inspection.ts";
import { substitutePluginPaths } from "../../host/plugins/plugin-servers.ts";
import { pluginDataDir } from "../../host/plugins/registry/plugin-folders.ts";
import {
  compareUnits,
  readPluginRegistry,
  updatePluginRegistry,
} from "../../host/plugins/registry/registry.ts";
import { refuseLinks } from "../../host/remote/provisioning/bundle-path.ts";
import { type RemoteToolPayload, validatePayload } from "../../host/remote/provisioning/payload.ts";
import { portableServer, refuseLocalPath } from "../../host/remote/provisioning/portable-server.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../../host/state/json-file.ts";
import { entryTransport, type McpServerEntry } from "../../shared/connectors/server-entry.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { requireExecutable } from "./executables.ts";
import {
  mergedCredentials,
  mergedPlugins,
  mergedProviders,
  mergedServers,
  mergedSettings,
  pluginDestination,
  withoutCredentialsOf,
} from "./merges.ts";
import { installTree, refuseCancelled, stageTree } from "./trees.ts";

const GUARDED_FILES = [
  "settings.json",
  "plugins.json",
  "mcp.json",
  "mcp-credentials.json",
  "harness-providers.json",
];

type Applied = Pick<RemoteToolPayload, "transientGateway">;

/** The last installation for each state folder; the next one waits for it. */
const latest = new Map<string, Promise<unknown>>();

/**
 * Installs the tools sent by a desktop. Everything that can be refused is checked before the first change; after
 * that, what is done stays.
 */
export async function applyRemoteProvisioning(
  value: unknown,
  stateDirectory: string,
  signal: AbortSignal,
): Promise<Applied> {
  refuseCancelled(signal);
  const root = resolve(stateDirectory);
  const earlier = latest.get(root) ?? Promise.resolve();
  const applying = earlier.catch(() => undefined).then(() => apply(value, root, signal));
  latest.set(root, applying);
  try {
    return await applying;
  } finally {
    if (latest.get(root) === applying) latest.delete(root);
  }
}

interface StagedTree {
  staging: string;
  destination: string;
}

async function apply(value: unknown, root: string, signal: AbortSignal): Promise<Applied> {
  refuseCancelled(signal);
  const payload = validatePayload(value);
  await refuseLinks(root, root);
  await mkdir(root, { recursive: true, mode: 0o700 });
  for (const name of GUARDED_FILES) await refuseLinks(root, join(root, name));
  const trees = [
    ...payload.skills.map(({ name, files }) => ({ destination: join(root, "skills", name), files })),
    ...payload.plugins.map(({ id, files }) => ({ destination: pluginDestination(root, id), files })),
  ];
  for (const { destination, files } of trees) {
    refuseCancelled(signal);
    await refuseLinks(root, destination);
    for (const { path } of files) await refuseLinks(root, join(destination, path));
  }
  for (const { name, entry } of payload.mcpServers) {
    refuseCancelled(signal);
    await requireExecutable(entry, name);
  }
  const staged: StagedTree[] = [];
  try {
    for (const { destination, files } of trees) {
      staged.push({ destination, staging: await stageTree(root, files, signal) });
    }
    const plugins = payload.plugins.map((plugin) => {
      const destination = pluginDestination(root, plugin.id);
      const { staging = "" } = staged.find((tree) => tree.destination === destination) ?? {};
      return { ...plugin, staging, destination };
    });
    for (const plugin of plugins) await checkStagedPlugin(plugin, root);
    const changed = {
      plugins: changedPlugins(plugins, root),
      servers: changedServers(payload.mcpServers, root),
    };
    const hasOldCredentials = workOutMerges(payload, changed, root);
    refuseCancelled(signal);

    if (hasOldCredentials) updateMcpCredentials((file) => withoutCredentialsOf(file, changed), root);
    for (const { staging, destination } of staged) await installTree(root, staging, destination, signal);
    refuseCancelled(signal);
    write(payload, root);
  } finally {
    for (const { staging } of staged) await rm(staging, { recursive: true, force: true });
  }
  const { transientGateway } = payload;
  return transientGateway ? { transientGateway } : {};
}

async function checkStagedPlugin(
  { id, entry, files, staging, destination }: RemoteToolPayload["plugins"][number] & StagedTree,
  root: string,
): Promise<void> {
  const { manifest, servers, serverErrors } = inspectPlugin(staging);
  if (!manifest || serverErrors.length > 0) {
    throw new Error(
      t(
        "O plugin transferido tem uma configuração inválida.",
        "The transferred plugin has invalid configuration.",
      ),
    );
  }
  for (const field of manifest.userConfig) if (field.default !== undefined) refuseLocalPath(field.default);
  for (const server of servers.values()) {
    const portable = portableServer(server, { includeCredentials: true, isPlugins: true });
    const placed = substitutePluginPaths(portable, destination, pluginDataDir(id, root));
    // The person has chosen the plugin, and doesn't know its servers.
    await requireExecutable(placed, entry.name, { destination, files });
  }
}

type Changed = Record<"servers" | "plugins", ReadonlySet<string>>;

/** Computes all merges without writing. Answers whether credentials are stored that must not outlast the daemon. */
function workOutMerges(payload: RemoteToolPayload, changed: Changed, root: string): boolean {
  const { providers, plugins, mcpServers, credentials, gateway, transientGateway } = payload;
  if (providers.length > 0) mergedProviders(readHarnessProviderRegistry(root), providers);
  if (plugins.length > 0) mergedPlugins(readPluginRegistry(root), plugins, root);
  if (mcpServers.length > 0) mergedServers(readMcpFile(mcpFilePath(root)), mcpServers);
  if (gateway || transientGateway) mergedSettings(storedSettings(root), payload);
  if (!credentials && plugins.length + mcpServers.length === 0) return false;
  const held = readMcpCredentialsResult(root).value;
  mergedCredentials(withoutCredentialsOf(held, changed), credentials);
  return (["servers", "plugins"] as const).some((kind) =>
    Object.keys(held[kind]).some((name) => changed[kind].has(name)),
  );
}

/** Each document is read again under its lock, since it may have changed meanwhile. */
function write(payload: RemoteToolPayload, root: string): void {
  const { plugins, mcpServers, providers, credentials, gateway, transientGateway } = payload;
  if (plugins.length > 0) {
    updatePluginRegistry(root, (registry) => {
      registry.plugins = mergedPlugins(registry, plugins, root).plugins;
    });
  }
  if (mcpServers.length > 0) {
    updateMcpFile(mcpFilePath(root), (configuration) => mergedServers(configuration, mcpServers));
  }
  if (providers.length > 0) {
    replaceFile(
      harnessProvidersFile(root),
      () => mergedProviders(readHarnessProviderRegistry(root), providers),
      () => t("Não foi possível gravar os provedores remotos.", "Cannot write remote providers."),
    );
  }
  if (gateway || transientGateway) {
    replaceFile(
      join(root, "settings.json"),
      () => mergedSettings(storedSettings(root), payload),
      () => t("Não foi possível gravar os ajustes remotos.", "Cannot write remote settings."),
    );
  }
  if (credentials) updateMcpCredentials((file) => mergedCredentials(file, credentials), root);
}

function replaceFile(file: string, merged: () => object, problem: () => string): void {
  if (!withJsonFileLock(file, () => writeJson(file, merged()))) throw new Error(problem());
}

function storedSettings(root: string): JsonRecord {
  const read = readJsonResult(join(root, "settings.json"));
  const settings = read.status === "missing" ? {} : read.status === "ok" ? asRecord(read.value) : null;
  if (settings) return settings;
  throw new Error(
    t("Não foi possível ler os ajustes para transferência.", "Cannot read settings for transfer."),
  );
}

function changedServers(incoming: RemoteToolPayload["mcpServers"], root: string): Set<string> {
  const known = new Map(listCustomMcpServers(root).map(({ name, entry }) => [name, serverIdentity(entry)]));
  return new Set(
    incoming.flatMap(({ name, entry }) => (known.get(name) === serverIdentity(entry) ? [] : name)),
  );
}

function changedPlugins(
  incoming: readonly (RemoteToolPayload["plugins"][number] & { staging: string })[],
  root: string,
): Set<string> {
  const { plugins } = readPluginRegistry(root);
  return new Set(
    incoming.flatMap(({ id, entry, staging }) => {
      const known = Object.hasOwn(plugins, id) ? plugins[id] : undefined;
      const isSame =
        known && pluginIdentity(known.installPath, known.config) === pluginIdentity(staging, entry.config);
      return isSame ? [] : id;
    }),
  );
}

/** Identifies a server by its content, not by its name. */
function serverIdentity(entry: McpServerEntry | JsonRecord): string {
  const transport = entryTransport(entry);
  const { command, args, cwd, env, url, headers } = entry;
  const parts = transport === "stdio" ? [command, args, cwd, env] : [url, headers];
  return digest([transport, ...parts.map((part) => part ?? null)]);
}

/** Undefined for a plugin that can't be used. */
function pluginIdentity(folder: string, config: Readonly<Record<string, string>> = {}): string | undefined {
  const { manifest, servers, serverErrors } = inspectPlugin(folder);
  if (!manifest || serverErrors.length > 0) return undefined;
  const byName = ([one]: readonly [string, unknown], [other]: readonly [string, unknown]) =>
    compareUnits(one, other);
  const identities = [...servers].map(([name, entry]) => [name, serverIdentity(entry)] as const);
  return digest([identities.sort(byName), Object.entries(config).sort(byName)]);
}

const digest = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");
