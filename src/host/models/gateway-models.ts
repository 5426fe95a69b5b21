import { setTimeout as delay } from "node:timers/promises";
import { t } from "../../shared/language/ui-language.ts";
import { chatModelChoices } from "../../shared/models/model-catalogue.ts";
import type { ModelChoice } from "../../shared/models/model-choice.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { readGateway } from "../gateway/ask-gateway.ts";
import { apiKeyCredential } from "../gateway/credential.ts";
import type { GatewayEndpoint } from "../gateway/gateway-endpoint.ts";
import { endpointMessage } from "../gateway/gateway-error.ts";
import { safeBaseUrl } from "../gateway/url-safety.ts";
import { gatewayEndpoint, missingCredential } from "../settings/credential-provider.ts";
import { MAX_API_KEY } from "../settings/read-settings.ts";
import { timeLimit } from "../waiting/time-limit.ts";
import { customHarnessModelChoices, readHarnessProviderRegistry } from "./custom-providers.ts";

const DEFAULT_TIMEOUT_MS = 8_000;

/**
 * For this long after the gateway has not answered, callers that can work without the list don't wait for it again.
 */
const SILENCE_REMEMBERED_MS = 60_000;
/** A quicker failure costs no time and may be temporary, so it is tried again. */
const SILENT_AFTER_MS = 1000;

/** A workbench stays open for weeks, and the account gets other models meanwhile. */
const OLD_AFTER_MS = 60 * 60_000;

/** The last list, with its address and credential, and when it was last asked for. */
let cached: { endpoint: string; models: ModelChoice[]; askedAt: number } | undefined;
/** The request in progress, shared by all callers. */
let asked: { endpoint: string; models: Promise<ModelChoice[]> } | undefined;
let silence: { endpoint: string; until: number; error: unknown } | undefined;

/** The gateway's chat models for the present credential. */
export async function listModelChoices(force = false, signal?: AbortSignal): Promise<ModelChoice[]> {
  const endpoint = gatewayEndpoint();
  const key = keyOf(endpoint);
  if (!force && cached?.endpoint === key) return structuredClone(cached.models);
  if (!force && !signal && asked?.endpoint === key) return structuredClone(await asked.models);

  const began = performance.now();
  const source = { ...endpoint, guidance: missingCredential().guidance, invalidateOnUnauthorized: true };
  const question = { endpoint: key, models: fetchModels(source, DEFAULT_TIMEOUT_MS, signal) };
  // A request that can be cancelled is not shared.
  if (!signal) asked = question;
  try {
    const models = await question.models;
    // An account without models may get some at any moment.
    cached = models.length > 0 ? { endpoint: key, models, askedAt: Date.now() } : undefined;
    return structuredClone(models);
  } catch (error) {
    const now = performance.now();
    if (now - began > SILENT_AFTER_MS) silence = { endpoint: key, until: now + SILENCE_REMEMBERED_MS, error };
    throw error;
  } finally {
    if (asked === question) asked = undefined;
  }
}

/** Asks anew for a list that is old; true once another one has come. Until then, and if none comes, the old one holds. */
export async function renewOldModelChoices(): Promise<boolean> {
  if (!cached || Date.now() - cached.askedAt < OLD_AFTER_MS) return false;
  cached.askedAt = Date.now();
  return (await listModelChoicesQuietly(true)).length > 0;
}

/**
 * The same for callers that can work without the list: does not wait for a gateway that has just failed to answer.
 */
async function listModelChoicesUnlessSilent(): Promise<ModelChoice[]> {
  const key = keyOf(gatewayEndpoint());
  const isSilent = silence?.endpoint === key && silence.until > performance.now();
  if (isSilent && cached?.endpoint !== key) throw silence?.error;
  return listModelChoices();
}

const keyOf = ({ baseUrl, credential }: GatewayEndpoint) => `${baseUrl}|${credential?.fingerprint ?? ""}`;

/** The list, if it arrives within the time. */
export async function listModelChoicesInTime(limitMs: number): Promise<ModelChoice[]> {
  const answered = new AbortController();
  const limit = delay(limitMs, [], { ref: false, signal: answered.signal }).catch(() => []);
  try {
    return await Promise.race([quietly(listModelChoicesUnlessSilent()), limit]);
  } finally {
    answered.abort();
  }
}

export async function listModels(force = false, signal?: AbortSignal): Promise<string[]> {
  return (await listModelChoices(force, signal)).map((choice) => choice.id);
}

/** The same for callers that can work without the gateway's models. */
export const listModelChoicesQuietly = (force = false) => quietly(listModelChoices(force));

async function quietly(choices: Promise<ModelChoice[]>): Promise<ModelChoice[]> {
  try {
    return await choices;
  } catch (error) {
    log("models", "failed to list models:", errorMessage(error));
    return [];
  }
}

/** The models for subagents: the gateway's and the person's own, or only the latter. */
export async function listSubagentModels(force = false, signal?: AbortSignal): Promise<ModelChoice[]> {
  return withCustomModels(() => listModelChoices(force, signal), signal);
}

/** The same for display, without a long wait. */
export async function listSubagentModelsUnlessSilent(): Promise<ModelChoice[]> {
  return withCustomModels(listModelChoicesUnlessSilent);
}

async function withCustomModels(
  ofGateway: () => Promise<ModelChoice[]>,
  signal?: AbortSignal,
): Promise<ModelChoice[]> {
  const custom = customHarnessModelChoices(readHarnessProviderRegistry());
  try {
    return [...(await ofGateway()), ...custom];
  } catch (error) {
    if (signal?.aborted || custom.length === 0) throw error;
    return custom;
  }
}

/**
 * The models that a key gives access to; throws when key or address is invalid. The present credential is not
 * changed.
 */
export async function probeApiKey(apiKey: string, baseUrl: string): Promise<string[]> {
  const guidance = t("Informe uma chave de API válida.", "Enter a valid API key.");
  const credential = apiKey.length > MAX_API_KEY ? null : apiKeyCredential(apiKey);
  if (!credential) throw new Error(guidance);
  const address = safeBaseUrl(baseUrl);
  if (address === null) throw new Error(t("URL base inválida.", "Invalid Base URL."));
  const endpoint = { baseUrl: address, credential, guidance, invalidateOnUnauthorized: false };
  return (await fetchModels(endpoint, DEFAULT_TIMEOUT_MS)).map((choice) => choice.id);
}

interface ModelListEndpoint extends GatewayEndpoint {
  /** What to do, for a person without a credential. */
  guidance: string;
  /** Whether a refusal makes the credential invalid; false while a key is only being tried. */
  invalidateOnUnauthorized: boolean;
}

export async function fetchModels(
  endpoint: ModelListEndpoint,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<ModelChoice[]> {
  if (!endpoint.credential) throw new Error(endpoint.guidance);
  const base = endpoint.baseUrl.trim().replace(/\/+$/, "");
  if (base === "") throw new Error(t("URL base não configurada.", "Base URL not configured."));

  const list = await readGateway(endpoint, `${base}/models`, {
    signal: timeLimit(timeoutMs, signal),
    sparesCredential: !endpoint.invalidateOnUnauthorized,
  }).catch((error) => {
    throw new Error(endpointMessage(error), { cause: error });
  });
  return chatModelChoices(list);
}
