import { defaultBaseUrl } from "../../shared/settings/protocol-constants.ts";
import { credentialForSettings } from "./credential.ts";
import type { CredentialExpectation, GatewayEndpoint } from "./gateway-endpoint.ts";
import { safeBaseUrl, sessionOriginFor } from "./url-safety.ts";

/** What both views of the settings hold of the gateway and its credential. */
export interface ConnectionSettings {
  baseUrl: string;
  apiKey: string;
  sessionCookieHeader?: string;
  sessionOrigin?: string;
}

/**
 * Where requests go and with what. A session is never sent to another origin than the one it was obtained from, and
 * nothing at all to the default gateway in place of one that can't be used.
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
