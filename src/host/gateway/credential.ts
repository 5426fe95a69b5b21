/*
 * Turns an API key or a session cookie into a credential: request headers and a short fingerprint
 * of them. Header names are put in lower case both when a credential is made and when it is merged
 * into a request, so two spellings of one name can't stand side by side.
 */
import { createHash } from "node:crypto";
import type { GatewayCredential } from "./gateway-endpoint.ts";

/** The credential in the settings: a signed-in session is preferred to an API key. */
export function credentialForSettings(settings: {
  apiKey?: string;
  sessionCookieHeader?: string;
}): GatewayCredential | null {
  const cookie = settings.sessionCookieHeader?.trim();
  // A cookie of nothing but blanks counts as none, and the API key is used.
  return cookie ? credentialOf({ cookie }) : apiKeyCredential(settings.apiKey ?? "");
}

export function apiKeyCredential(key: string): GatewayCredential | null {
  const trimmed = key.trim();
  return trimmed === "" ? null : credentialOf({ authorization: `Bearer ${trimmed}` });
}

export function credentialOf(headers: Record<string, string>): GatewayCredential {
  return { headers: withLowerCaseNames(headers), fingerprint: credentialFingerprint(headers) };
}

export const sessionFingerprint = (cookieHeader: string): string =>
  credentialFingerprint({ cookie: cookieHeader });

export function credentialFingerprint(headers: Record<string, string>): string {
  const lowered = withLowerCaseNames(headers);
  // Sorting makes the order of the headers irrelevant. The control characters mark where a name
  // and a header end, so different headers don't run together into the same text.
  const text = Object.keys(lowered)
    .sort()
    .map((name) => `${name}\0${lowered[name]}`)
    .join("\x01");
  return createHash("sha256").update(text).digest("hex").slice(0, 16);
}

/** Headers with the credential and the caller's own headers. */
export function authHeaders(
  credential: GatewayCredential,
  extra: Record<string, string> = {},
): Record<string, string> {
  return applyCredential(withLowerCaseNames(extra), credential);
}

/** Replaces any credential in the headers, whose names must be in lower case. */
export function applyCredential<Headers extends Record<string, string>>(
  headers: Headers,
  credential: GatewayCredential,
): Headers {
  // A credential with a cookie brings no `authorization` that would overwrite the caller's. The
  // object passed in is itself changed.
  delete headers.authorization;
  return Object.assign(headers, credential.headers);
}

const withLowerCaseNames = (headers: Record<string, string>) =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
