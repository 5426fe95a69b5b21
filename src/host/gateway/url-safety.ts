import { defaultBaseUrl } from "../../shared/settings/protocol-constants.ts";

const MAX_URL_LENGTH = 2048;

/** The origins for which a build allows plain HTTP, in the format of the environment variable that replaces them. */
declare const __VORQ_HTTP_ALLOWED_ORIGINS__: string | undefined;

/**
 * Checks every address to which credentials or the person are sent: HTTPS anywhere, plain HTTP only to this machine
 * or an allowed origin, and never with a name or password inside.
 */
export function isSafeUrl(url: URL, httpAllowedOrigins: readonly string[] = []): boolean {
  if (url.hostname === "" || url.username !== "" || url.password !== "") return false;
  if (url.protocol === "https:") return true;
  if (url.protocol !== "http:") return false;
  return isLoopbackHostname(url.hostname) || httpAllowedOrigins.includes(url.origin);
}

/** The address of a service, or of the one that `fallback` names if the text is empty; null if it isn't safe. */
export function safeServiceUrl(raw: string, fallback = ""): URL | null {
  const text = raw.trim() || fallback;
  if (text === "" || text.length > MAX_URL_LENGTH || !URL.canParse(text)) return null;
  const url = new URL(text);
  return isSafeUrl(url, serviceHttpAllowedOrigins()) ? url : null;
}

/** The gateway's address in its normal form. An empty text means the default one. */
export function safeBaseUrl(raw: string): string | null {
  const url = safeServiceUrl(raw, defaultBaseUrl());
  if (!url) return null;
  url.hash = "";
  return url.href.replace(/\/+$/, "");
}

/** The origin for sessions that sign in at this address. */
export const sessionOriginFor = (raw: string): string | null =>
  safeServiceUrl(raw, defaultBaseUrl())?.origin ?? null;

/**
 * Whether the address is the practice gateway, the default of a checkout. It has another port at each start but
 * counts as the same.
 */
export const isPracticeGateway = (address: string): boolean =>
  [address, defaultBaseUrl()].every((url) => URL.canParse(url) && new URL(url).hostname === "127.0.0.1");

/** The present origin of a stored session. */
export function currentSessionOrigin(stored: string, baseUrl: string): string {
  const standard = sessionOriginFor("");
  const isPractice = sessionOriginFor(baseUrl) === standard && isPracticeGateway(stored);
  return isPractice && standard !== null ? standard : stored;
}

/** A short form of the address for the person. */
export function presentationUrl(raw: string): string | null {
  const url = safeServiceUrl(raw);
  if (!url) return null;
  url.search = "";
  url.hash = "";
  return url.href.replace(/\/$/, "");
}

export function isLoopbackHostname(hostname: string): boolean {
  const name = hostname.toLowerCase().replace(/\.$/, "");
  if (name === "localhost" || name === "[::1]") return true;
  return /^127(\.\d{1,3}){3}$/.test(name) && name.split(".").every((group) => Number(group) <= 255);
}

function serviceHttpAllowedOrigins(): string[] {
  const built = typeof __VORQ_HTTP_ALLOWED_ORIGINS__ === "undefined" ? "" : __VORQ_HTTP_ALLOWED_ORIGINS__;
  return parseHttpAllowedOrigins(process.env.VORQ_HTTP_ALLOWED_ORIGINS ?? built);
}

export function parseHttpAllowedOrigins(raw: string): string[] {
  if (raw.trim() === "") return [];
  const origins = raw.split(",").map((entry, index) => {
    const origin = httpOrigin(entry);
    if (origin !== null) return origin;
    throw new Error(
      `VORQ_HTTP_ALLOWED_ORIGINS entry ${index + 1} must be an HTTP origin without credentials, paths, query strings, fragments, or wildcards.`,
    );
  });
  return [...new Set(origins)];
}

function httpOrigin(entry: string): string | null {
  const text = entry.trim();
  if (/[\0-\x1f\x7f]/.test(entry) || !/^http:\/\/[^/?#\\\s@]*[^/?#\\\s@:]\/?$/i.test(text)) return null;
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  return url.hostname.includes("*") ? null : url.origin;
}
