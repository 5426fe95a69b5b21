/*
 * Lists the skills, plugins, connectors and model providers of this computer that can go to a
 * remote host, and packs a selection of them into one validated payload. Both paths begin with a
 * fresh snapshot from `readSources`, so an id picked from an earlier list may no longer exist when
 * it is packed. Packing works item by item, puts the name of the failing tool before most errors,
 * and stops at the first failure, so no partial payload is returned. Secrets are left out unless
 * the selection includes credentials; the gateway key and the account can't be packed without that
 * consent.
 */
import {
  pluginVariableNames,
  readMcpCredentials,
} from "../../../host/connectors/servers/credentials-file.ts";
import { listCustomMcpServers } from "../../../host/connectors/servers/server-registry.ts";
import { readHarnessProviderRegistry } from "../../../host/models/custom-providers.ts";
import { inspectPlugin } from "../../../host/plugins/package/inspection.ts";
import { readPluginRegistry } from "../../../host/plugins/registry/registry.ts";
import { mcpEntryHash, serverEnabled } from "../../../host/plugins/server-consent.ts";
import { haveCredentials } from "../../../host/remote/provisioning/credentials.ts";
import {
  MAX_ITEMS,
  type RemoteCredentials,
  type RemoteToolPayload,
  validatePayload,
} from "../../../host/remote/provisioning/payload.ts";
import {
  portableServer,
  portableUrl,
  refuseLocalPath,
  variableMap,
} from "../../../host/remote/provisioning/portable-server.ts";
import { desktopGatewayEndpoint } from "../../../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../../../host/settings/desktop-settings.ts";
import { installedSkills } from "../../../host/skills/discovery.ts";
import { SKILL_NAME } from "../../../host/skills/skill.ts";
import { storeRoot } from "../../../host/state/state-directory.ts";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import {
  ACCOUNT_PROVIDER,
  GATEWAY_KEY_PROVIDER,
  type RemoteProvisionCandidates,
  type RemoteToolSelection,
} from "../../../shared/remote/remote-workspace.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { portablePluginFiles, readTree } from "./tool-bundle.ts";

/**
 * Counted in UTF-16 units, as `length` does.
 */
const MAX_ID_LENGTH = 512;

/** What this computer has that can be taken along to a host. */
export async function listRemoteProvisionCandidates(): Promise<RemoteProvisionCandidates> {
  // `key` and `account` are undefined when there is none, and then no gateway candidate is
  // offered.
  const { skills, plugins, servers, providers, key, account } = await readSources();
  const held = readMcpCredentials();
  const gateway = [
    ...(key ? [{ id: GATEWAY_KEY_PROVIDER, label: t("Chave de API do gateway", "Gateway API key") }] : []),
    ...(account
      ? [
          {
            id: ACCOUNT_PROVIDER,
            label: t(
              "Usar minha conta até o runtime remoto parar",
              "Use my account until the remote runtime stops",
            ),
          },
        ]
      : []),
  ];
  // `hasCredentials` is true when variables are stored for a tool or when its declaration may
  // itself hold a secret. No secret value is part of the answer.
  return {
    skills: skills.map(({ id, displayName }) => ({ id, label: displayName })),
    plugins: Object.entries(plugins).map(([id, { name, installPath }]) => ({
      id,
      label: name,
      hasCredentials:
        Object.hasOwn(held.plugins, id) ||
        [...inspectPlugin(installPath).servers.values()].some(mayHoldSecrets),
    })),
    mcpServers: servers.map(({ name, entry }) => ({
      id: name,
      label: name,
      hasCredentials: Object.hasOwn(held.servers, name) || mayHoldSecrets(entry as McpServerEntry),
    })),
    providers: [
      ...providers.map(({ id, name, apiKey }) => ({ id, label: name, hasCredentials: apiKey !== undefined })),
      ...gateway.map((candidate) => ({ ...candidate, hasCredentials: true })),
    ],
  };
}

/** Packs what was selected. Secrets only when the person said so. */
export async function prepareRemoteTools(selection: RemoteToolSelection): Promise<RemoteToolPayload> {
  // Comes before any reading or packing, so that the loops below can count on unique, non-empty
  // ids within a list.
  checkSelection(selection);
  const sources = await readSources();
  const held = readMcpCredentials();
  const { includeCredentials } = selection;
  // Collected apart from the payload and added at the end, because plugins and servers both
  // contribute to it.
  const credentials: RemoteCredentials = { servers: {}, plugins: {} };
  const payload: RemoteToolPayload = {
    version: 1,
    skills: await packSkills(selection.skills, sources),
    plugins: [],
    mcpServers: [],
    providers: [],
  };
  // One after the other, which keeps the order of the selection and makes the first unusable
  // plugin end the work.
  for (const id of selection.plugins) {
    payload.plugins.push(await packPlugin(id, sources, includeCredentials));
    const variables = held.plugins[id]?.variables;
    // A plugin without stored variables gets no entry, so `credentials` names just the owners that
    // have some.
    if (includeCredentials && variables) credentials.plugins[id] = { variables: variableMap(variables) };
  }
  for (const name of selection.mcpServers) {
    // The server may have been removed or renamed since the list was shown; `missing` throws, so
    // `server` is defined from here on.
    const server = sources.servers.find((other) => other.name === name) ?? missing(name);
    const entry = await named(name, () => portableServer(server.entry, { includeCredentials }));
    payload.mcpServers.push({ name, entry, enabled: server.enabled });
    const variables = held.servers[name]?.variables;
    if (includeCredentials && variables) credentials.servers[name] = { variables: variableMap(variables) };
  }
  for (const id of selection.providers) await packProvider(id, payload, sources, includeCredentials);
  // Each of the two is packed by its own call of `packProvider`, so a clash between them shows
  // only after the loop.
  if (payload.gateway && payload.transientGateway) {
    throw new Error(
      t("Escolha a conta ou a chave do gateway.", "Choose either the account or the gateway API key."),
    );
  }
  // Without variables the `credentials` field is absent from the payload, not present with two
  // empty records.
  const hasCredentials = [credentials.servers, credentials.plugins].some(
    (owners) => Object.keys(owners).length > 0,
  );
  // The finished whole goes through the payload's own validation, so a breach of its rules
  // surfaces here, before anything is handed to the caller.
  return validatePayload({ ...payload, ...(hasCredentials && { credentials }) });
}

/** A failure says which of the selected tools can't be taken along. */
async function named<Packed>(name: string, pack: () => Packed | Promise<Packed>): Promise<Packed> {
  // `pack` may be synchronous or not. The `await` is needed for the catch to see a rejected
  // promise too; a plain return would let it pass without the name.
  try {
    return await pack();
  } catch (error) {
    throw new Error(`${name}: ${errorMessage(error)}`, { cause: error });
  }
}

/**
 * Derived from the function, so a source added there is available to the packers without a second
 * declaration.
 */
type Sources = Awaited<ReturnType<typeof readSources>>;

async function readSources() {
  const settings = getDesktopSettings();
  const { baseUrl, credential } = desktopGatewayEndpoint(settings);
  // A key made of blanks counts as no key, but a real one is passed on untrimmed.
  return {
    skills: await installedSkills(),
    plugins: readPluginRegistry(storeRoot()).plugins,
    servers: listCustomMcpServers(),
    providers: readHarnessProviderRegistry().providers,
    baseUrl,
    key: settings.apiKey.trim() === "" ? undefined : settings.apiKey,
    /** The session of the person's account, bound to this gateway. */
    account: credential?.headers.cookie,
  };
}

/**
 * Errs on the side of yes: the mere presence of `headers` or `env` is enough, even if they are
 * empty, while arguments are examined.
 */
const mayHoldSecrets = ({ headers, env, args }: McpServerEntry) =>
  headers !== undefined || env !== undefined || haveCredentials(args);

function checkSelection(selection: RemoteToolSelection): void {
  const lists = [selection.skills, selection.plugins, selection.mcpServers, selection.providers];
  // Within one list an id may occur once, so ["a", "a"] fails with a set of 1 against a length of
  // 2. The same id in two different lists is fine, since they name different kinds of tools.
  // Control characters are refused as well.
  const isSound = lists.every(
    (ids) =>
      new Set(ids).size === ids.length &&
      ids.every((id) => id !== "" && id.length <= MAX_ID_LENGTH && !/[\u0000-\u001f]/.test(id)),
  );
  if (!isSound) {
    throw new Error(t("Seleção de ferramentas remotas inválida.", "Invalid remote tool selection."));
  }
  // The limit holds for the four lists together: 40 skills and 30 plugins count as 70.
  if (lists.flat().length > MAX_ITEMS) {
    throw new Error(t("Selecione no máximo 64 ferramentas remotas.", "Select at most 64 remote tools."));
  }
}

async function packSkills(ids: readonly string[], { skills }: Sources): Promise<RemoteToolPayload["skills"]> {
  const packed: RemoteToolPayload["skills"] = [];
  for (const id of ids) {
    const { name, directory } = skills.find((skill) => skill.id === id) ?? missing(id);
    // The name is checked apart from the id, because it goes into the payload as a field of its
    // own.
    if (!SKILL_NAME.test(name)) {
      throw new Error(
        t("Nome de habilidade inválido para transferência.", "Invalid skill name for transfer."),
      );
    }
    packed.push({ id, name, files: await named(name, () => readTree(directory)) });
  }
  // Different ids can carry the same name. Case is ignored, so "Notes" and "notes" clash as well.
  if (new Set(packed.map(({ name }) => name.toLowerCase())).size < packed.length) {
    throw new Error(
      t("As habilidades selecionadas têm nomes duplicados.", "Selected skills have duplicate names."),
    );
  }
  return packed;
}

async function packPlugin(
  id: string,
  { plugins }: Sources,
  includeCredentials: boolean,
): Promise<RemoteToolPayload["plugins"][number]> {
  // `Object.hasOwn` keeps an id such as "constructor" from finding an inherited member instead of
  // a plugin.
  const installed = (Object.hasOwn(plugins, id) && plugins[id]) || missing(id);
  // `installPath` and `adopted` are taken out so that they don't travel with `entry`; the path
  // means nothing on another machine. `config` and `servers` are rebuilt below.
  const { installPath, adopted: _, config = {}, servers: decided = {}, ...entry } = installed;
  const { manifest, servers, serverErrors } = inspectPlugin(installPath);
  // One faulty server is enough to refuse the plugin, rather than sending it with a connector
  // silently missing.
  if (!manifest || serverErrors.length > 0) {
    throw new Error(
      t(
        `O plugin ${entry.name} tem uma configuração inválida.`,
        `Plugin ${entry.name} has invalid configuration.`,
      ),
    );
  }
  return named(entry.name, async () => {
    const portable = [...servers].map(
      ([name, server]) => [name, portableServer(server, { includeCredentials, isPlugins: true })] as const,
    );
    // The person's decision is tied to the entry as it is declared here; there it has to be tied to the entry that
    // arrives.
    const decisions = portable.map(([name, server]) => {
      const decision = Object.hasOwn(decided, name) ? decided[name] : undefined;
      // Judged against `servers.get(name)`, the declaration before it was made portable. With
      // `server` a valid decision could seem to belong to a changed entry.
      const enabled = serverEnabled(servers.get(name) ?? {}, decision, pluginVariableNames(id));
      return [name, { enabled, entryHash: mcpEntryHash(server) }] as const;
    });
    const { userConfig } = manifest;
    const isSecret = (key: string) => userConfig.some((field) => field.key === key && field.sensitive);
    // With a plain `region` and a sensitive `token` configured, a transfer without credentials
    // carries `region` alone.
    const carried = Object.entries(config).filter(([key]) => includeCredentials || !isSecret(key));
    // Runs after the filter, so a secret that stays here can't make the transfer fail.
    for (const [, value] of carried) refuseLocalPath(value);
    // Defaults travel in the manifest and not in `config`, so they need a check of their own.
    for (const field of userConfig) if (field.default !== undefined) refuseLocalPath(field.default);
    const files = portablePluginFiles(await readTree(installPath), {
      ...{ servers: Object.fromEntries(portable), includeCredentials, userConfig },
    });
    return {
      id,
      entry: { ...entry, config: Object.fromEntries(carried), servers: Object.fromEntries(decisions) },
      files,
    };
  });
}

async function packProvider(
  id: string,
  payload: RemoteToolPayload,
  { providers, baseUrl, key, account }: Sources,
  includeCredentials: boolean,
): Promise<void> {
  // These two are no entries of the provider registry. They fill fields of their own in the
  // payload and return before the lookup below.
  if (id === GATEWAY_KEY_PROVIDER || id === ACCOUNT_PROVIDER) {
    if (!includeCredentials) {
      throw new Error(
        t(
          "Autorize a transferência de credenciais para usar a conta ou chave selecionada.",
          "Enable credential transfer to use the selected account or API key.",
        ),
      );
    }
    const address = portableUrl(baseUrl);
    // `key` or `account` can be gone since the list was shown, for example after signing out; that
    // is reported as a changed selection.
    if (id === GATEWAY_KEY_PROVIDER) payload.gateway = { baseUrl: address, apiKey: key ?? missing(id) };
    else payload.transientGateway = { baseUrl: address, headers: { cookie: account ?? missing(id) } };
    return;
  }
  // Takes `apiKey` out of the copy, so that the key can get into the payload only through the
  // condition below.
  const { apiKey, ...provider } = providers.find((other) => other.id === id) ?? missing(id);
  // Called for its refusal alone; the result is dropped. Without the `await` the provider would be
  // added before the refusal is known.
  await named(provider.name, () => portableUrl(provider.baseUrl));
  payload.providers.push({ ...provider, ...(includeCredentials && apiKey && { apiKey }) });
}

/**
 * Returning `never` lets it stand behind `??`, where the type of the found value is kept.
 */
function missing(id: string): never {
  throw new Error(
    t(
      `A seleção "${id}" mudou. Atualize a lista de ferramentas.`,
      `The selection "${id}" changed. Refresh the tool list.`,
    ),
  );
}
