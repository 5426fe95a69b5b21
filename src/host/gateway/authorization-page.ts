import { brand } from "../../shared/brand/brand-record.ts";
import { presentationUrl, safeServiceUrl } from "./url-safety.ts";

/** What the gateway answers when a device asks to be signed in. */
export interface DeviceAuthorization {
  deviceCode: string;
  userCode: string;
  verificationUri: string;
  verificationUriComplete: string;
  /** Seconds, as are the intervals between two polls. */
  expiresIn: number;
  interval: number;
}

export interface AuthorizationPage {
  /** What the browser opens. */
  url: string;
  /** What a person reads or types. */
  displayUrl: string;
}

/** The page on which a person confirms the sign-in: the gateway's own, unless another one is set. */
export function authorizationPageFor(device: DeviceAuthorization, override = ""): AuthorizationPage | null {
  const custom = override.trim() || defaultAuthorizationUrl();
  const url = safeServiceUrl(custom || device.verificationUriComplete);
  if (!url) return null;
  if (custom) {
    url.searchParams.delete("user_code");
    url.searchParams.delete("client_id");
    url.searchParams.append("user_code", device.userCode);
    url.searchParams.append("client_id", brand().gateway.clientId);
  }
  const displayUrl = presentationUrl(custom ? url.href : device.verificationUri);
  return displayUrl === null ? null : { url: url.href, displayUrl };
}

export const defaultAuthorizationUrl = (): string =>
  (process.env.VORQ_AUTHORIZATION_URL ?? brand().gateway.authorizationUrl).trim();
