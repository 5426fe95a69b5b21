import type { SDKHooks } from "../hooks/registry.ts";
import type { HTTPClient } from "./http.ts";
import type { DebugLogger } from "./log.ts";
import type { RetryConfig } from "./retry.ts";
import type { SecuritySource } from "./security.ts";

/** What a client is made from. Every field may be left out. */
export interface SDKOptions {
  /** Base URL of the gateway; without it the first of `ServerList`. */
  serverURL?: string | undefined;
  /** Sends the requests; its hooks see every request and answer of this client and of the groups below it. */
  httpClient?: HTTPClient | undefined;
  hooks?: SDKHooks | undefined;
  /** Gets a line for each request and answer, without credentials. */
  debugLogger?: DebugLogger | undefined;
  /** The bearer credential, or a function that gives it, asked anew for every call. */
  bearerAuth?: SecuritySource | undefined;
  retryConfig?: RetryConfig | undefined;
  /** Milliseconds for each attempt; 0 or less means without end. */
  timeoutMs?: number | undefined;
  userAgent?: string | undefined;
}

/** The gateway's own address, then one relative to the page that the client runs in. */
export const ServerList = ["https://gateway.invalid", "/"] as const;

export const SDK_METADATA = {
  language: "typescript",
  openapiDocVersion: "1.1.0",
  sdkVersion: "0.54.56",
  genVersion: "2.941.0",
  userAgent: "speakeasy-sdk/typescript 0.54.56 2.941.0 1.1.0 @quarnel/vorq",
} as const;

/** The base URL that a client with these options has. Inside a page it may be relative to that page. */
export function serverURLFromOptions(options: SDKOptions): URL | null {
  const address = options.serverURL ?? ServerList[0];
  const page = (globalThis as { location?: { href: string } }).location?.href;
  return address ? new URL(address, page) : null;
}
