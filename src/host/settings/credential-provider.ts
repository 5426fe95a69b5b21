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
import { getSettings } from "./host-settings.ts";

/** Decides which credential this process sends to the gateway. */
export interface CredentialProvider {
  credential(): GatewayCredential | null;
  /** For a missing credential: a short message, and what to do about it. */
  missing(): { message: string; guidance: string };
  /** Called when the gateway has refused the credential. */
  unauthorized?(against: CredentialExpectation): void;
  /** A fixed endpoint to use instead of the one in the settings. */
  endpoint?(): GatewayEndpoint;
}

const apiKeyProvider: CredentialProvider = {
  credential: () => apiKeyCredential(getSettings().apiKey),
  missing: () => ({
    message: t("Chave de API não configurada.", "API key not configured."),
    guidance: t(
      "Chave de API não configurada. Abra Ajustes e informe a chave da API.",
      "API key not configured. Open Settings and enter the API key.",
    ),
  }),
};

/** Set once at the start of the process, before any request to the gateway. */
let provider = apiKeyProvider;

export function setCredentialProvider(replacement: CredentialProvider = apiKeyProvider): void {
  provider = replacement;
}

/** The address and credential for a request. Call it for every request, since a sign-in changes them at once. */
export function gatewayEndpoint(readSettings: () => ConnectionSettings = getSettings): GatewayEndpoint {
  const fixed = readSettings === getSettings ? provider.endpoint?.() : undefined;
  return fixed ?? endpointForSettings(readSettings());
}

export const missingCredential = () => provider.missing();

/**
 * Reports a 401 with the credential that was sent; ignored if that was replaced since. Never fails, since it is
 * called during model requests.
 */
export function noteUnauthorized(against: CredentialExpectation): void {
  try {
    if (provider.credential()?.fingerprint === against.fingerprint) provider.unauthorized?.(against);
  } catch (error) {
    log("account", "could not retire a refused credential:", errorMessage(error));
  }
}
