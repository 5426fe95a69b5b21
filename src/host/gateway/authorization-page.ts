import { brand } from "../../shared/brand/brand-record.ts";
import { presentationUrl, safeServiceUrl } from "./url-safety.ts";

/** The gateway's answer to a device that wants to sign in. */
export interface DeviceAuthorization {
  deviceCode: string;
  userCode: string;
  verificationUri: string;
  verificationUriComplete: string;
  /** In seconds, as is the interval between two polls. */
  expiresIn: number;
  interval: number;
}

export interface AuthorizationPage {
  /** The address that the browser opens. */
  url: string;
  /** The address that the person reads or types. */
  displayUrl: string;
}

/**
 * The page on which the person confirms the sign-in: the gateway's own, unless another one is set. Null when its site
 * differs from the address that the person reads, since they would confirm the device at a service that they don't
 * see.
 */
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
  if (displayUrl === null || new URL(displayUrl).origin !== url.origin) return null;
  return { url: url.href, displayUrl };
}

export const defaultAuthorizationUrl = (): string =>
  (process.env.VORQ_AUTHORIZATION_URL ?? brand().gateway.authorizationUrl).trim();
