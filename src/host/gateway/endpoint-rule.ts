import { defaultBaseUrl } from "../../shared/settings/protocol-constants.ts";
import { credentialForSettings } from "./credential.ts";
import type { CredentialExpectation, GatewayEndpoint } from "./gateway-endpoint.ts";
import { safeBaseUrl, sessionOriginFor } from "./url-safety.ts";

/** What the settings hold of the gateway and its credential. */
export interface ConnectionSettings {
  baseUrl: string;
  apiKey: string;
  sessionCookieHeader?: string;
  sessionOrigin?: string;
}

/**
 * Decides where requests go and with which credential. A session is never sent to another origin than its own. If the
 * address is invalid, nothing is sent to the default gateway instead.
 */
export function endpointForSettings(settings: ConnectionSettings): GatewayEndpoint {
  const configured = safeBaseUrl(settings.baseUrl);
  if (configured === null) return { baseUrl: defaultBaseUrl(), credential: null };
  const origin = sessionOriginFor(configured);
  const foreignSession =
    Boolean(settings.sessionCookieHeader?.trim()) && (settings.sessionOrigin ?? origin) !== origin;
  return { baseUrl: configured, credential: foreignSession ? null : credentialForSettings(settings) };
}

export const expectationOf = ({ baseUrl, credential }: GatewayEndpoint): CredentialExpectation => ({
  baseUrl,
  fingerprint: credential?.fingerprint ?? null,
});
