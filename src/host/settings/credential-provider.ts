import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { apiKeyCredential } from "../gateway/credential.ts";
import { type ConnectionSettings, endpointForSettings } from "../gateway/endpoint-rule.ts";
import type {
  CredentialExpectation,
  GatewayCredential,
  GatewayEndpoint,
} from "../gateway/gateway-endpoint.ts";
import { apiKey, getSettings } from "./host-settings.ts";

/** Decides which credential this process presents to the gateway. */
export interface CredentialProvider {
  credential(): GatewayCredential | null;
  /** What a person reads when there is none: a short message, and what to do about it. */
  missing(): { message: string; guidance: string };
  /** The gateway refused the credential in force. */
  unauthorized?(against: CredentialExpectation): void;
  /** A fixed endpoint in place of the one that the settings name. */
  endpoint?(): GatewayEndpoint;
}

const apiKeyProvider: CredentialProvider = {
  credential: () => apiKeyCredential(apiKey()),
  missing: () => ({
    message: t("Chave de API não configurada.", "API key not configured."),
    guidance: t(
      "Chave de API não configurada. Abra Ajustes e informe a chave da API.",
      "API key not configured. Open Settings and enter the API key.",
    ),
  }),
};

/** One for the process, put in place by its entry before anything asks the gateway. */
let provider = apiKeyProvider;

export function setCredentialProvider(replacement: CredentialProvider = apiKeyProvider): void {
  provider = replacement;
}

/** Where to send a request and what to present. Ask anew for every request: a sign-in changes it at once. */
export function gatewayEndpoint(readSettings: () => ConnectionSettings = getSettings): GatewayEndpoint {
  const fixed = readSettings === getSettings ? provider.endpoint?.() : undefined;
  return fixed ?? endpointForSettings(readSettings());
}

export const missingCredential = () => provider.missing();

/**
 * Reports a 401 with the credential that was sent. One that has been replaced since is ignored. Never fails, since it
 * is called in the middle of model traffic.
 */
export function noteUnauthorized(against: CredentialExpectation): void {
  try {
    if (provider.credential()?.fingerprint === against.fingerprint) provider.unauthorized?.(against);
  } catch (error) {
    log("account", "could not retire a refused credential:", errorMessage(error));
  }
}
