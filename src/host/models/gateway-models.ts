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
import { MAX_API_KEY } from "../settings/host-settings.ts";
import { customHarnessModelChoices, readHarnessProviderRegistry } from "./custom-providers.ts";

const DEFAULT_TIMEOUT_MS = 8_000;

/** How long those who can do without the list don't wait again for a gateway that was silent. */
const SILENCE_REMEMBERED_MS = 60_000;
/** A refusal that comes sooner costs nobody anything, and may be over the next time. */
const SILENT_AFTER_MS = 1000;

/** The last list fetched, for the address and credential that it was fetched with. */
let cached: { endpoint: string; models: ModelChoice[] } | undefined;
/** What is asked at this moment; those who ask meanwhile get the same outcome. */
let asked: { endpoint: string; models: Promise<ModelChoice[]> } | undefined;
let silence: { endpoint: string; until: number; error: unknown } | undefined;

/** The gateway's chat models for the credential in force. */
export async function listModelChoices(force = false, signal?: AbortSignal): Promise<ModelChoice[]> {
  const endpoint = gatewayEndpoint();
  const key = keyOf(endpoint);
  if (!force && cached?.endpoint === key) return structuredClone(cached.models);
  if (!force && !signal && asked?.endpoint === key) return structuredClone(await asked.models);

  const began = performance.now();
  const source = { ...endpoint, guidance: missingCredential().guidance, invalidateOnUnauthorized: true };
  const question = { endpoint: key, models: fetchModels(source, DEFAULT_TIMEOUT_MS, signal) };
  // Whoever may give up asks alone.
  if (!signal) asked = question;
  try {
    const models = await question.models;
    cached = { endpoint: key, models };
    return structuredClone(models);
  } catch (error) {
    const now = performance.now();
    if (now - began > SILENT_AFTER_MS) silence = { endpoint: key, until: now + SILENCE_REMEMBERED_MS, error };
    throw error;
  } finally {
    if (asked === question) asked = undefined;
  }
}

/** The same for those who can do without: a gateway that was silent a moment ago holds them up no more. */
async function listModelChoicesUnlessSilent(): Promise<ModelChoice[]> {
  const key = keyOf(gatewayEndpoint());
  const isSilent = silence?.endpoint === key && silence.until > performance.now();
  if (isSilent && cached?.endpoint !== key) throw silence?.error;
  return listModelChoices();
}

const keyOf = ({ baseUrl, credential }: GatewayEndpoint) => `${baseUrl}|${credential?.fingerprint ?? ""}`;

/** The list as far as it is known within the time. */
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

/** For callers that go on without the gateway's models. */
export const listModelChoicesQuietly = (force = false) => quietly(listModelChoices(force));

async function quietly(choices: Promise<ModelChoice[]>): Promise<ModelChoice[]> {
  try {
    return await choices;
  } catch (error) {
    log("models", "failed to list models:", errorMessage(error));
    return [];
  }
}

/** What a subagent can run with: the gateway's models and the person's own, or the latter alone. */
export async function listSubagentModels(force = false, signal?: AbortSignal): Promise<ModelChoice[]> {
  return withCustomModels(() => listModelChoices(force, signal), signal);
}

/** The same to look at, for which nobody waits long. */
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

/** The models that a key opens at an address; fails when either is unusable. The credential in force stays. */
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
  /** What a person reads when there is no credential. */
  guidance: string;
  /** Whether a refusal retires the credential: not when a key is only being tried. */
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

  const limit = AbortSignal.timeout(timeoutMs);
  const list = await readGateway(endpoint, `${base}/models`, {
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
    sparesCredential: !endpoint.invalidateOnUnauthorized,
  }).catch((error) => {
    throw new Error(endpointMessage(error), { cause: error });
  });
  return chatModelChoices(list);
}
