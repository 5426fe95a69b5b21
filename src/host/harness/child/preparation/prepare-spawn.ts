import { rmSync } from "node:fs";
import { productName } from "../../../../shared/brand/brand-record.ts";
import { t } from "../../../../shared/language/ui-language.ts";
import { PREFERRED_CHAT_MODEL } from "../../../../shared/models/model-catalogue.ts";
import type { ModelChoice } from "../../../../shared/models/model-choice.ts";
import type { PermissionMode } from "../../../../shared/settings/settings.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import type { ManagedMcpServer } from "../../../connectors/servers/managed-servers.ts";
import { log } from "../../../diagnostics/log.ts";
import { writePrivateFile } from "../../../files/private-file.ts";
import {
  customHarnessModelChoices,
  type HarnessProviderRegistry,
  readHarnessProviderRegistryQuietly,
} from "../../../models/custom-providers.ts";
import { listModelChoicesInTime } from "../../../models/gateway-models.ts";
import { holdsOwnState } from "../../../permissions/own-state.ts";
import { ensureDir, storeRoot } from "../../../state/state-directory.ts";
import { ensureShim } from "../../gateway-shim/shim-server.ts";
import { harnessChildEnv } from "../command/environment.ts";
import { ProductHarnessResolutionError } from "../command/executable.ts";
import { FILE_TOOLS } from "../command/tool-policy.ts";
import {
  providerEnvironment,
  renderHarnessConfig,
  renderHarnessModels,
  shieldedEnvironmentNames,
  visionModelId,
} from "./config-documents.ts";
import {
  type GatewayModels,
  gatewayModels,
  harnessModelFromCatalogue,
  harnessModelSelections,
  modelOnOffer,
} from "./model-selection.ts";
import type { HarnessModelSelection, PreparedHarnessSpawn } from "./prepared-spawn.ts";
import { assertNoProjectHarnessConfig } from "./project-containment.ts";
import {
  type HarnessRuntimePaths,
  harnessPaths,
  snapshotHarnessSpawn,
  sweepStaleAgentDirs,
} from "./runtime-directory.ts";

interface HarnessSpawnOptions {
  /** The state directory. */
  root?: string;
  cwd?: string;
  permissionMode?: PermissionMode;
  /** If absent, the child gets no connectors. */
  connectors?: SpawnConnectors;
  /**
   * The child is only needed to read a conversation, for which any model will do. Offline or signed out it starts
   * without one, and `modelSelections` is empty.
   */
  readOnly?: boolean;
}

/** The connectors' part in the start of a child. */
export interface SpawnConnectors {
  managedMcpServers(root: string): ManagedMcpServer[];
  /** Whether one of these servers can only be reached through the connector proxy. */
  mcpProxyRequired(root: string, servers: ManagedMcpServer[]): boolean;
  ensureMcpProxy(): Promise<string>;
  renderChildMcpConfig(root: string, options: ChildMcpOptions): ChildMcpConfig;
}

export interface ChildMcpOptions {
  servers: ManagedMcpServer[];
  proxyUrl?: string;
  projectDir?: string;
  /** The child's own environment. */
  env: Record<string, string>;
  /** Variables in it that connectors must not see. */
  shieldedEnv: string[];
}

export interface ChildMcpConfig {
  /** The content of the child's connector file. */
  json: string;
  /** The names of the servers in it. */
  servers: string[];
  omitted: { name: string; reason: string }[];
  approvalTools: string[];
}

/** Prepares the start of a harness child, with private files of its own. */
export async function prepareHarnessSpawn(
  preferred: string | undefined,
  options: HarnessSpawnOptions = {},
): Promise<PreparedHarnessSpawn> {
  try {
    const root = options.root ?? storeRoot();
    const inputs = await harnessInputs(root, preferred, options);
    // No `await` from here on: two sessions that start at the same time would mix up their shared files.
    const { choices, registry } = inputs;
    const catalogue = choices.map(({ id }) => id);
    const modelSelections = harnessModelSelections(catalogue, registry);
    if (options.readOnly && modelSelections.length === 0) inputs.choices = [READING_MODEL];
    const { selector, providerId, modelId, contextWindow } = options.readOnly
      ? anyModel(preferred, inputs.choices, registry)
      : modelOnOffer(preferred, inputs, registry);
    return snapshotHarnessSpawn({
      ...materializeHarnessConfig(root, inputs, options),
      modelId: selector,
      providerId,
      providerModelId: modelId,
      contextWindow,
      environment: providerEnvironment(registry),
      modelSelections,
      modelChoices: [...choices, ...customHarnessModelChoices(registry)],
    });
  } catch (error) {
    if (error instanceof ProductHarnessResolutionError) throw error;
    const reason = errorMessage(error);
    throw new Error(
      t(
        `Não foi possível preparar o agente do ${productName()}: ${reason}`,
        `Couldn't prepare the ${productName()} agent: ${reason}`,
      ),
    );
  }
}

/** How long to wait for the list of models when the child is only needed for reading. */
const READING_LIMIT_MS = 1000;

/** Fills models.yml when there is no other model; never asked. */
const READING_MODEL: ModelChoice = { id: PREFERRED_CHAT_MODEL, thoughtLevels: [] };

function anyModel(
  preferred: string | undefined,
  choices: readonly ModelChoice[],
  registry: HarnessProviderRegistry,
): HarnessModelSelection {
  const catalogue = choices.map(({ id }) => id);
  const [first] = harnessModelSelections(catalogue, registry);
  try {
    return harnessModelFromCatalogue(preferred, catalogue, registry);
  } catch (error) {
    if (first) return first;
    throw error;
  }
}

interface HarnessSpawnInputs extends GatewayModels {
  /** The gateway's address for the child. */
  baseUrl: string;
  registry: HarnessProviderRegistry;
  servers: ManagedMcpServer[];
  proxyUrl: string | undefined;
}

async function harnessInputs(
  root: string,
  preferred: string | undefined,
  options: HarnessSpawnOptions,
): Promise<HarnessSpawnInputs> {
  if (options.cwd) assertNoProjectHarnessConfig(options.cwd, root);
  const registry = readHarnessProviderRegistryQuietly(root);
  const servers = managedServers(root, options.connectors);
  const [baseUrl, listed, proxyUrl] = await Promise.all([
    ensureShim(),
    options.readOnly
      ? listModelChoicesInTime(READING_LIMIT_MS).then((choices) => ({ choices }))
      : gatewayModels(preferred),
    connectorProxy(root, servers, options.connectors),
  ]);
  return { baseUrl, ...listed, registry, servers, proxyUrl };
}

function managedServers(root: string, connectors: SpawnConnectors | undefined): ManagedMcpServer[] {
  try {
    return connectors?.managedMcpServers(root) ?? [];
  } catch (error) {
    log("omp", "connectors unavailable for this spawn:", errorMessage(error));
    return [];
  }
}

async function connectorProxy(
  root: string,
  servers: ManagedMcpServer[],
  connectors: SpawnConnectors | undefined,
): Promise<string | undefined> {
  try {
    return connectors?.mcpProxyRequired(root, servers) ? await connectors.ensureMcpProxy() : undefined;
  } catch (error) {
    log("omp", "connector proxy unavailable; proxied servers left out:", errorMessage(error));
    return undefined;
  }
}

/** Writes this process's shared files, from which every child gets a copy. */
function materializeHarnessConfig(
  root: string,
  { baseUrl, choices, registry, servers, proxyUrl }: HarnessSpawnInputs,
  { cwd, permissionMode, connectors }: HarnessSpawnOptions,
): HarnessRuntimePaths {
  const paths = harnessPaths(root);
  ensureDir(paths.runtimeDir);
  sweepStaleAgentDirs(root);
  ensureDir(paths.agentDir);
  ensureDir(paths.sessionDir);
  rmSync(paths.connectorsDir, { recursive: true, force: true });
  ensureDir(paths.connectorsDir);

  const mcp = connectors?.renderChildMcpConfig(root, {
    servers,
    ...(proxyUrl && { proxyUrl }),
    ...(cwd && { projectDir: cwd }),
    env: harnessChildEnv(paths),
    shieldedEnv: shieldedEnvironmentNames(registry),
  });
  for (const { name, reason } of mcp?.omitted ?? []) {
    log("omp", `connector ${name} left out of this spawn: ${reason}`);
  }
  const config = renderHarnessConfig(registry, {
    permissionMode,
    approvalTools: [
      ...(mcp?.approvalTools ?? []),
      // Where the workbench's own state is within reach, ask before each use of files, so that the agent can't change
      // its own permissions.
      ...(cwd && holdsOwnState(cwd, root) ? FILE_TOOLS : []),
    ],
    hasConnectors: mcp !== undefined && mcp.servers.length > 0,
    visionModel: visionModelId(choices),
  });
  writePrivateFile(paths.configFile, config);
  writePrivateFile(paths.modelsFile, renderHarnessModels(baseUrl, choices, registry));
  writePrivateFile(paths.mcpFile, mcp?.json ?? NO_CONNECTORS);
  return paths;
}

const NO_CONNECTORS = `${JSON.stringify({ mcpServers: {} }, null, 2)}\n`;
