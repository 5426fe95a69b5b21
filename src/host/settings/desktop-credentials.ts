/*
 * Reads, replaces and clears the gateway credential kept in the desktop settings, and makes it the
 * one this process sends. A caller takes an expectation from the settings it saw and hands it back
 * with the change. The change is written only if address and fingerprint are still the same, so a
 * slow sign-in can't overwrite a newer credential. Every writer here returns false when that check
 * fails.
 */
import { productName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { DesktopSettings, SessionUser } from "../../shared/settings/settings.ts";
import { endpointForSettings, expectationOf } from "../gateway/endpoint-rule.ts";
import type {
  CredentialExpectation,
  GatewayCredential,
  GatewayEndpoint,
} from "../gateway/gateway-endpoint.ts";
import { safeBaseUrl, sessionOriginFor } from "../gateway/url-safety.ts";
import { setCredentialProvider } from "./credential-provider.ts";
import {
  type DesktopSettingsPatch,
  getDesktopSettings,
  patchDesktopSettings,
  withDesktopSettingsTransaction,
} from "./desktop-settings.ts";

export const desktopGatewayEndpoint = (settings: DesktopSettings): GatewayEndpoint =>
  endpointForSettings(settings);

/** Identifies the credential in these settings, for a later conditional write. */
export const desktopCredentialExpectation = (settings: DesktopSettings): CredentialExpectation =>
  expectationOf(endpointForSettings(settings));

export const currentDesktopCredential = (): GatewayCredential | null =>
  desktopGatewayEndpoint(getDesktopSettings()).credential;

/** Stores a session in place of any credential; false when the credential has changed since `expected`. */
export function persistDesktopSession(
  cookieHeader: string,
  user: SessionUser,
  origin: string,
  expected: CredentialExpectation,
): DesktopSettings | false {
  if (cookieHeader.trim() === "" || sessionOriginFor(expected.baseUrl) !== origin) return false;
  // The empty API key makes the patch delete the stored one, so the new session doesn't end up
  // beside an old key.
  return replaceCredential(expected, ({ baseUrl }) => ({
    // An invalid stored address would prevent the new session from ever being used.
    ...(safeBaseUrl(baseUrl) === null && { baseUrl: expected.baseUrl }),
    apiKey: "",
    sessionCookieHeader: cookieHeader,
    sessionOrigin: origin,
    sessionUser: user,
  }));
}

/**
 * Leaves cookie and origin alone. The fingerprint doesn't change with the user's name, so the same
 * expectation can still be used afterwards.
 */
export const updateDesktopSessionIdentity = (
  user: SessionUser,
  expected: CredentialExpectation,
): DesktopSettings | false => replaceCredential(expected, () => ({ sessionUser: user }));

/**
 * Empty strings and null make the patch delete these keys from the file; the address stays.
 */
export const clearDesktopCredential = (expected: CredentialExpectation): DesktopSettings | false =>
  replaceCredential(expected, () => ({
    apiKey: "",
    sessionCookieHeader: "",
    sessionOrigin: "",
    sessionUser: null,
  }));

function replaceCredential(
  expected: CredentialExpectation,
  change: (settings: DesktopSettings) => DesktopSettingsPatch,
): DesktopSettings | false {
  return withDesktopSettingsTransaction((snapshot) => {
    // Computed from the snapshot of this transaction, not from an earlier read, so that the
    // comparison and the write belong together.
    const current = desktopCredentialExpectation(snapshot.settings);
    const unchanged = current.baseUrl === expected.baseUrl && current.fingerprint === expected.fingerprint;
    // Yields false without writing when the credential differs, and also when the patch itself
    // could not be written.
    return unchanged && patchDesktopSettings(snapshot, change(snapshot.settings));
  });
}

interface DesktopAuth {
  markExpired(against: CredentialExpectation): void;
}

/**
 * Makes this process use the desktop's credential. Called first at its start, and again with `auth`, which is then
 * told of refused credentials.
 */
export function installSessionCredentials(auth?: DesktopAuth): void {
  const missing = () =>
    t(
      `Entre com sua conta ou configure uma chave de API no ${productName()}.`,
      `Sign in with your account or configure an API key in ${productName()}.`,
    );
  setCredentialProvider({
    credential: currentDesktopCredential,
    // Builds the text at each call, not at installation, so that it follows the language in use by
    // then.
    missing: () => ({ message: missing(), guidance: missing() }),
    // Until a call supplies `auth`, a refusal has no effect. The later call replaces the whole
    // provider.
    unauthorized: (against) => auth?.markExpired(against),
  });
}
