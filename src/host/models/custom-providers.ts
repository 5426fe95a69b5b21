import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { t } from "../../shared/language/ui-language.ts";
import {
  HARNESS_PROVIDER_APIS,
  type HarnessProviderApi,
  type HarnessProviderModel,
  type HarnessProviderSettings,
  type PublicHarnessProvider,
} from "../../shared/models/harness-provider.ts";
import { modelChoice } from "../../shared/models/model-catalogue.ts";
import type { ModelChoice, ThoughtLevel } from "../../shared/models/model-choice.ts";
import { parseModelThoughtLevels } from "../../shared/models/thought-levels.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { enteredKey } from "../gateway/entered-key.ts";
import { readJson, readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { storeRoot, writeFailure } from "../state/state-directory.ts";

const REGISTRY_VERSION = 1;
const MAX_PROVIDERS = 32;
const MAX_MODELS = 128;
const MAX_ID_LENGTH = 240;
const MAX_NAME_LENGTH = 120;
const MAX_URL_LENGTH = 2_048;
const MAX_SECRET_LENGTH = 16_384;
const PROVIDER_ID = /^user-[a-z0-9-]{1,80}$/;

/** One of the person's own model providers. Contains its key: never log it or send it to a page. */
export interface HarnessProvider extends Omit<PublicHarnessProvider, "hasApiKey"> {
  apiKey?: string;
}

export interface HarnessProviderRegistry {
  version: typeof REGISTRY_VERSION;
  providers: HarnessProvider[];
}

/** The person's input; an empty key keeps the stored one. */
export interface HarnessProviderDraft {
  /** Absent or empty for a new provider. */
  id?: string;
  name: string;
  baseUrl: string;
  api: HarnessProviderApi;
  apiKey?: string;
  clearApiKey: boolean;
  models: HarnessProviderModel[];
  /** The stored provider that the page knows. */
  seen?: unknown;
}

export const harnessProvidersFile = (root = storeRoot()) => join(root, "harness-providers.json");

/** The stored providers. Throws when the file can't be read completely, since the next write would lose providers. */
export function readHarnessProviderRegistry(root = storeRoot()): HarnessProviderRegistry {
  const read = readJsonResult(harnessProvidersFile(root));
  if (read.status === "missing") return emptyRegistry();
  if (read.status === "corrupt") {
    throw new Error(
      t(
        `Não foi possível ler os provedores locais: ${read.error}`,
        `Couldn't read local providers: ${read.error}`,
      ),
    );
  }
  const registry = parseRegistry(read.value);
  if (registry) return registry;
  throw new Error(
    t(
      "O arquivo de provedores locais contém dados inválidos.",
      "The local provider file contains invalid data.",
    ),
  );
}

/** The same for callers that can work without these providers. */
export function readHarnessProviderRegistryQuietly(root?: string): HarnessProviderRegistry {
  try {
    return readHarnessProviderRegistry(root);
  } catch (error) {
    log("providers", errorMessage(error));
    return emptyRegistry();
  }
}

export function publicHarnessProviderSettings(
  registry = readHarnessProviderRegistry(),
): HarnessProviderSettings {
  return { providers: registry.providers.map(publicProvider) };
}

const publicProvider = ({ apiKey, ...provider }: HarnessProvider): PublicHarnessProvider => ({
  ...provider,
  hasApiKey: apiKey !== undefined,
});

/** Adds a provider, or replaces the one with the draft's id. */
export function saveHarnessProvider(draft: HarnessProviderDraft, root?: string): HarnessProviderSettings {
  return updateRegistry(root, (providers) => {
    const id = str(draft.id).trim();
    const index = providers.findIndex((provider) => provider.id === id);
    if (id !== "" && index < 0) throw providerNotFound();
    if (id === "" && providers.length >= MAX_PROVIDERS) {
      throw new Error(
        t("O limite de provedores locais foi atingido.", "The local provider limit has been reached."),
      );
    }
    const existing = providers[index];
    if (existing && draft.seen !== undefined && !isDeepStrictEqual(publicProvider(existing), draft.seen)) {
      throw new Error(
        t(
          "O provedor mudou em outra janela. Cancele para ver o que há de novo, ou salve outra vez para ficar com esta versão.",
          "The provider changed in another window. Cancel to see what is new, or save again to keep this version.",
        ),
      );
    }
    const provider = validatedDraft(draft, existing);
    return index < 0 ? [...providers, provider] : providers.with(index, provider);
  });
}

export function deleteHarnessProvider(providerId: string, root?: string): HarnessProviderSettings {
  return updateRegistry(root, (providers) => {
    const kept = providers.filter((provider) => provider.id !== providerId);
    if (kept.length === providers.length) throw providerNotFound();
    return kept;
  });
}

function updateRegistry(
  root = storeRoot(),
  change: (providers: HarnessProvider[]) => HarnessProvider[],
): HarnessProviderSettings {
  const file = harnessProvidersFile(root);
  return withJsonFileLock(file, () => {
    const { providers } = readHarnessProviderRegistry(root);
    const registry: HarnessProviderRegistry = { version: REGISTRY_VERSION, providers: change(providers) };
    if (writeJson(file, withUnknownFields(registry, readJson(file)))) {
      return publicHarnessProviderSettings(registry);
    }
    throw writeFailure(t("Não foi possível salvar os provedores locais.", "Couldn't save local providers."));
  });
}

/** The registry together with unknown fields, which a newer version may have stored. */
function withUnknownFields(registry: HarnessProviderRegistry, stored: unknown): JsonRecord {
  const keep = (entry: object, known: unknown, ours: readonly string[]): JsonRecord => {
    const others = Object.entries(asRecord(known) ?? {}).filter(([key]) => !ours.includes(key));
    return { ...Object.fromEntries(others), ...entry };
  };
  const named = (entries: unknown, id: string) =>
    asArray(entries)?.find((entry) => asRecord(entry)?.id === id);
  const providers = registry.providers.map((provider) => {
    const known = named(asRecord(stored)?.providers, provider.id);
    const models = provider.models.map((model) =>
      keep(model, named(asRecord(known)?.models, model.id), MODEL_FIELDS),
    );
    return keep({ ...provider, models }, known, PROVIDER_FIELDS);
  });
  return keep({ ...registry, providers }, stored, []);
}

const PROVIDER_FIELDS = ["id", "name", "baseUrl", "api", "apiKey", "models"];
const MODEL_FIELDS = ["id", "name", "contextWindow", "maxTokens", "thoughtLevels", "supportsImages"];

/** The id of a custom model wherever models are named. Ids of providers contain no "/". */
export const customModelSelector = (provider: HarnessProvider, model: HarnessProviderModel) =>
  `${provider.id}/${model.id}`;

export function customHarnessModelChoices(registry: HarnessProviderRegistry): ModelChoice[] {
  return registry.providers.flatMap((provider) =>
    provider.models.map((model) =>
      modelChoice(
        customModelSelector(provider, model),
        customHarnessModelThoughtLevels(provider.api, model),
        model.supportsImages,
      ),
    ),
  );
}

export const customHarnessModelIds = (registry: HarnessProviderRegistry) =>
  registry.providers.flatMap((provider) =>
    provider.models.map((model) => customModelSelector(provider, model)),
  );

/** All models for agents on this machine. */
export function localHarnessModels(
  gatewayModels: readonly string[],
  registry = readHarnessProviderRegistryQuietly(),
): string[] {
  return [...gatewayModels, ...customHarnessModelIds(registry)];
}

export function customHarnessModelThoughtLevels(
  api: HarnessProviderApi,
  model: Pick<HarnessProviderModel, "id" | "thoughtLevels">,
): ThoughtLevel[] {
  const levels = [...(model.thoughtLevels ?? [])];
  if (api !== "anthropic-messages" || levels.length === 0) return levels;
  throw new Error(
    t(
      `O modelo ${model.id} precisa de uma configuração de raciocínio específica para Anthropic. Remova os esforços configurados para usar o padrão do provedor.`,
      `Model ${model.id} needs Anthropic-specific reasoning configuration. Remove the configured efforts to use the provider default.`,
    ),
  );
}

const emptyRegistry = (): HarnessProviderRegistry => ({ version: REGISTRY_VERSION, providers: [] });

function parseRegistry(value: unknown): HarnessProviderRegistry | undefined {
  const record = asRecord(value);
  const entries = asArray(record?.providers);
  if (record?.version !== REGISTRY_VERSION || !entries || entries.length > MAX_PROVIDERS) return undefined;
  const providers = entries.map(parseProvider);
  if (!allPresent(providers) || !distinctIds(providers)) return undefined;
  return { version: REGISTRY_VERSION, providers };
}

function parseProvider(value: unknown): HarnessProvider | undefined {
  const record = asRecord(value);
  const id = shortText(record?.id, MAX_ID_LENGTH);
  const name = shortText(record?.name, MAX_NAME_LENGTH);
  const baseUrl = shortText(record?.baseUrl, MAX_URL_LENGTH);
  const api = parseApi(record?.api);
  const models = parseModels(record?.models);
  if (!id || !PROVIDER_ID.test(id) || !name || !baseUrl || !api || !models) return undefined;
  for (const model of models) customHarnessModelThoughtLevels(api, model);
  if (!distinctIds(models)) return undefined;
  const apiKey = asString(record?.apiKey);
  return { id, name, baseUrl, api, models, ...(apiKey && apiKey.length <= MAX_SECRET_LENGTH && { apiKey }) };
}

const parseApi = (value: unknown) => HARNESS_PROVIDER_APIS.find((api) => api === value);

function parseModels(value: unknown): HarnessProviderModel[] | undefined {
  const entries = asArray(value);
  if (!entries || entries.length === 0 || entries.length > MAX_MODELS) return undefined;
  const models = entries.map(parseModel);
  return allPresent(models) ? models : undefined;
}

function parseModel(value: unknown): HarnessProviderModel | undefined {
  const record = asRecord(value);
  const id = shortText(record?.id, MAX_ID_LENGTH);
  if (!record || !id) return undefined;
  const { contextWindow, maxTokens, supportsImages } = record;
  const thoughtLevels =
    record.thoughtLevels === undefined ? undefined : parseModelThoughtLevels(record.thoughtLevels);
  if (!isTokenCount(contextWindow) || !isTokenCount(maxTokens) || thoughtLevels === null) return undefined;
  if (supportsImages !== undefined && typeof supportsImages !== "boolean") return undefined;
  return {
    id,
    name: shortText(record.name, MAX_NAME_LENGTH) ?? id,
    contextWindow,
    maxTokens,
    ...(thoughtLevels && { thoughtLevels }),
    ...(supportsImages !== undefined && { supportsImages }),
  };
}

/** Checks the draft; the first fault is reported. */
function validatedDraft(draft: HarnessProviderDraft, existing: HarnessProvider | undefined): HarnessProvider {
  const name = shortText(draft.name, MAX_NAME_LENGTH);
  if (!name) throw new Error(t("Informe um nome para o provedor.", "Enter a provider name."));
  const api = parseApi(draft.api);
  if (!api) throw new Error(t("Protocolo de provedor inválido.", "Invalid provider protocol."));
  if (draft.models.length === 0 || draft.models.length > MAX_MODELS) {
    throw new Error(t("Adicione pelo menos um modelo válido.", "Add at least one valid model."));
  }
  const models = parseModels(draft.models);
  if (!models) throw new Error(t("Revise os campos dos modelos.", "Review the model fields."));
  for (const model of models) customHarnessModelThoughtLevels(api, model);
  if (!distinctIds(models)) {
    throw new Error(
      t(
        "Os ids dos modelos devem ser únicos neste provedor.",
        "Model IDs must be unique within this provider.",
      ),
    );
  }
  const suppliedKey = enteredKey(str(draft.apiKey));
  if (suppliedKey.length > MAX_SECRET_LENGTH) {
    throw new Error(t("A chave de API excede o limite seguro.", "The API key exceeds the safe limit."));
  }
  const apiKey = draft.clearApiKey ? undefined : suppliedKey || existing?.apiKey;
  const baseUrl = validatedUrl(draft.baseUrl);
  return { id: existing?.id ?? newProviderId(name), name, baseUrl, api, models, ...(apiKey && { apiKey }) };
}

function validatedUrl(raw: string): string {
  const text = shortText(raw, MAX_URL_LENGTH);
  if (!text) throw new Error(t("Informe uma URL base válida.", "Enter a valid Base URL."));
  const url = URL.canParse(text) ? new URL(text) : undefined;
  if (url && /^https?:$/.test(url.protocol) && url.username === "" && url.password === "") {
    return url.href.replace(/\/$/, "");
  }
  throw new Error(
    t(
      "A URL base deve usar HTTP ou HTTPS e não pode conter credenciais incorporadas.",
      "The Base URL must use HTTP or HTTPS and cannot contain embedded credentials.",
    ),
  );
}

function newProviderId(name: string): string {
  const words = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  const stem = words.slice(0, 32).replace(/-$/, "") || "provider";
  return `user-${stem}-${randomUUID().slice(0, 8)}`;
}

function shortText(value: unknown, maximum: number): string | undefined {
  const text = str(value).trim();
  return text !== "" && text.length <= maximum ? text : undefined;
}

const isTokenCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

const distinctIds = (entries: { id: string }[]) =>
  new Set(entries.map(({ id }) => id)).size === entries.length;

const allPresent = <T>(entries: (T | undefined)[]): entries is T[] => !entries.includes(undefined);

const providerNotFound = () => new Error(t("Provedor não encontrado.", "Provider not found."));
