import { defaultChatModelId } from "../../../../shared/models/model-catalogue.ts";
import type { ModelChoice, ThoughtLevel } from "../../../../shared/models/model-choice.ts";
import type { PermissionMode } from "../../../../shared/settings/settings.ts";
import {
  customHarnessModelThoughtLevels,
  type HarnessProvider,
  type HarnessProviderRegistry,
} from "../../../models/custom-providers.ts";
import { contextLimit } from "../../../models/token-usage.ts";
import { KEY_ENV } from "../command/environment.ts";

/** The harness's name for the gateway's models. */
export const PROVIDER_ID = "vorq";
const MAX_TOKENS = 32_768;

/**
 * Places where the harness would look for instructions, plugins and connectors by itself. All are switched off, since
 * the host provides these.
 */
const DISABLED_DISCOVERY_PROVIDERS = [
  ...["native", "claude", "codex", "gemini", "github", "opencode", "cursor", "agents", "agents-md"],
  ...["agent-plugins", "claude-plugins", "cline", "mcp-json", "omp-plugins", "ssh-json", "vscode"],
  ...["windsurf", "omp-managed"],
];

interface HarnessConfigChoices {
  permissionMode: PermissionMode | undefined;
  /** The connector tools that are listed for the child. */
  approvalTools: readonly string[];
  hasConnectors: boolean;
  /** The selector of the model that describes images to models without image input. */
  visionModel: string | undefined;
}

/**
 * The child's config.yml. A subagent's copy is edited by pattern: `xdev` must stay the first line of `tools`, and
 * `enabled` the only one of `astGrep`.
 */
export function renderHarnessConfig(
  registry: HarnessProviderRegistry,
  choices: HarnessConfigChoices,
): string {
  const providers = [PROVIDER_ID, ...registry.providers.map(({ id }) => id)];
  const vision = choices.visionModel ? `modelRoles:\n  vision: ${quoted(choices.visionModel)}\n` : "";
  return `enabledModels:
${listItems(providers.map((id) => `${id}/*`))}
disabledProviders:
${listItems(DISABLED_DISCOVERY_PROVIDERS)}
${vision}extensions: []
startup:
  quiet: true
  setupWizard: false
  checkUpdate: false
  changelogMode: "hidden"
marketplace:
  autoUpdate: "off"
dev:
  autoqa: false
  autoqaConsent: "denied"
mcp:
  enableProjectConfig: false
  notifications: false
lsp:
  enabled: true
  shared: false
async:
  enabled: false
bash:
  autoBackground:
    enabled: false
memory:
  backend: "off"
advisor:
  enabled: false
prewalk:
  enabled: false
autolearn:
  enabled: false
tools:
  xdev: ${choices.hasConnectors}
${approvalBlock(choices)}ask:
  enabled: true
astGrep:
  enabled: true
`;
}

const listItems = (values: readonly string[]) => values.map((value) => `  - ${quoted(value)}`).join("\n");

/** In all permission modes except "always" and "never", the harness asks before every call of a connector. */
function approvalBlock({ permissionMode, approvalTools }: HarnessConfigChoices): string {
  if (permissionMode !== "auto" && permissionMode !== "accept-files") return "";
  const names = [...new Set(approvalTools)].filter((name) => /^[A-Za-z0-9_.:-]+$/.test(name)).sort();
  return names.length === 0 ? "" : `  approval:\n${names.map(approvalLine).join("")}`;
}

/** Whether this config.yml tells the harness to ask before it calls the tool. */
export const asksBeforeTool = (config: string, tool: string) => config.includes(`\n${approvalLine(tool)}`);

const approvalLine = (tool: string) => `    ${quoted(tool)}: prompt\n`;

/** The model that describes images, or undefined when no model of the gateway can. */
export function visionModelId(choices: readonly ModelChoice[]): string | undefined {
  const seeing = choices.filter((choice) => choice.supportsImages === true).map(({ id }) => id);
  return seeing.length === 0 ? undefined : `${PROVIDER_ID}/${defaultChatModelId(seeing)}`;
}

/** The child's models.yml: the gateway's models behind the local proxy at `baseUrl`, and the person's own. */
export function renderHarnessModels(
  baseUrl: string,
  choices: readonly ModelChoice[],
  registry: HarnessProviderRegistry,
): string {
  const blocks = registry.providers.map(customProvider);
  if (choices.length > 0) blocks.unshift(gatewayProvider(baseUrl, choices));
  return blocks.length === 0 ? "providers: {}\n" : `providers:\n${blocks.join("")}`;
}

function gatewayProvider(baseUrl: string, choices: readonly ModelChoice[]): string {
  const models = choices.map(({ id, thoughtLevels, supportsImages }) =>
    modelItem({
      ...{ id, name: id, contextWindow: contextLimit(id), maxTokens: MAX_TOKENS, thoughtLevels },
      // The gateway only reports this for models that take no images.
      takesImages: supportsImages !== false,
    }),
  );
  return `  ${PROVIDER_ID}:
    baseUrl: ${quoted(baseUrl)}
    api: openai-responses
    apiKey: ${KEY_ENV}
    authHeader: true
    models:
${models.join("")}`;
}

function customProvider(provider: HarnessProvider, index: number): string {
  const models = provider.models.map((model) =>
    modelItem({
      ...model,
      thoughtLevels: customHarnessModelThoughtLevels(provider.api, model),
      takesImages: model.supportsImages === true,
    }),
  );
  const key = provider.apiKey
    ? `apiKey: ${providerKeyEnv(index)}\n    authHeader: true`
    : "auth: none\n    authHeader: false";
  return `  ${provider.id}:
    baseUrl: ${quoted(provider.baseUrl)}
    api: ${provider.api}
    ${key}
    models:
${models.join("")}`;
}

function modelItem(model: {
  id: string;
  name: string;
  contextWindow: number;
  maxTokens: number;
  thoughtLevels: readonly ThoughtLevel[];
  takesImages: boolean;
}): string {
  const efforts = model.thoughtLevels.filter((level) => level !== "off");
  const lines = [
    `      - id: ${quoted(model.id)}`,
    `        name: ${quoted(model.name)}`,
    `        contextWindow: ${model.contextWindow}`,
    `        maxTokens: ${model.maxTokens}`,
    ...(model.takesImages ? ["        input: [text, image]"] : []),
    ...(efforts.length > 0
      ? ["        thinking:", "          mode: effort", `          efforts: ${JSON.stringify(efforts)}`]
      : []),
  ];
  return `${lines.join("\n")}\n`;
}

/** A JSON string is also a valid double-quoted YAML string. */
const quoted = (text: string) => JSON.stringify(text);

/** The keys of the person's own providers, by the variables that models.yml names. */
export function providerEnvironment(registry: HarnessProviderRegistry): Record<string, string> {
  return Object.fromEntries(
    registry.providers.flatMap(({ apiKey }, index) => (apiKey ? [[providerKeyEnv(index), apiKey]] : [])),
  );
}

/** The variables of a child that connectors' processes must not inherit. */
export const shieldedEnvironmentNames = (registry: HarnessProviderRegistry) => [
  KEY_ENV,
  ...registry.providers.map((_, index) => providerKeyEnv(index)),
];

const providerKeyEnv = (index: number) => `VORQ_HARNESS_PROVIDER_${index + 1}_KEY`;
