/*
 * Turns the domains that an app declares into the policy strings that confine its document, and
 * builds the relay page with a policy of its own. Declarations must pass normalizeMcpAppCsp first,
 * since the builders that take its result check nothing again. RELAY_SCRIPT goes both into the
 * page and into the hash that lets it run there, so the two belong together.
 */
import { createHash } from "node:crypto";
import type { McpAppCsp } from "../../../shared/connectors/connector-records.ts";
import { asArray, asRecord } from "../../../shared/text/json-values.ts";
import { RELAY_SCRIPT } from "./relay-script.ts";

const MAX_DOMAINS = 32;
const MAX_DOMAIN_LENGTH = 512;
const CSP_KEYS = ["connectDomains", "resourceDomains", "frameDomains", "baseUriDomains"] as const;

export const PERMISSIONS_POLICY =
  "camera=(), microphone=(), geolocation=(), clipboard-read=(), clipboard-write=(), payment=(), usb=(), serial=(), hid=(), bluetooth=(), display-capture=(), fullscreen=(), publickey-credentials-get=(), focus-without-user-activation=()";

/** The domains that an app declares, checked. */
export function normalizeMcpAppCsp(value: unknown): McpAppCsp {
  if (value === undefined) return {};
  const declared = asRecord(value);
  if (!declared) throw new Error("Invalid MCP App CSP");
  const csp: McpAppCsp = {};
  for (const key of CSP_KEYS) {
    if (declared[key] === undefined) continue;
    const domains = asArray(declared[key]);
    if (!domains || domains.length > MAX_DOMAINS) throw new Error("Invalid MCP App CSP domain list");
    csp[key] = [...new Set(domains.map((domain) => originOf(domain, key === "connectDomains")))];
  }
  return csp;
}

function originOf(value: unknown, connect: boolean): string {
  const refusal = new Error("Invalid MCP App CSP domain");
  // Spaces and semicolons would end a source or a directive in the policy, where domains are
  // joined without escaping.
  if (typeof value !== "string" || value.length > MAX_DOMAIN_LENGTH || /[\s;,'"\\]/.test(value))
    throw refusal;
  // `URL` can't parse a star in a host.
  const address = value.replace("://*.", "://wildcard.");
  if (!URL.canParse(address)) throw refusal;
  const { protocol, host, hostname } = new URL(address);
  const isAllowed = protocol === "https:" || (connect && protocol === "wss:");
  const origin = `${protocol}//${host}`;
  const isOrigin = address === origin || address === `${origin}/`;
  if (!isAllowed || !isOrigin || hostname === "" || hostname.includes("*")) throw refusal;
  return address === value ? origin : origin.replace("://wildcard.", "://*.");
}

export function mcpAppContentSecurityPolicy(csp: McpAppCsp): string {
  // A list that is missing and one that is empty end in the same strict default, such as 'none'
  // for connections.
  const { connectDomains = [], resourceDomains = [], baseUriDomains = [] } = csp;
  const resources = resourceDomains.map((domain) => ` ${domain}`).join("");
  return [
    "default-src 'none'",
    "sandbox allow-scripts",
    `script-src 'self' 'unsafe-inline'${resources}`,
    `style-src 'self' 'unsafe-inline'${resources}`,
    `img-src 'self' data:${resources}`,
    `font-src 'self' data:${resources}`,
    `media-src 'self' data:${resources}`,
    `connect-src ${connectDomains.join(" ") || "'none'"}`,
    "frame-src 'none'",
    `base-uri ${baseUriDomains.join(" ") || "'self'"}`,
    "object-src 'none'",
    "form-action 'none'",
    "worker-src 'none'",
  ].join("; ");
}

/** The addresses that the document may connect to; the browser enforces it. */
export function mcpAppConnectionAllowlist(origin: string, csp: McpAppCsp = {}): string {
  const { connectDomains = [], resourceDomains = [] } = csp;
  const destinations = new Set([origin, ...resourceDomains, ...connectDomains]);
  const patterns = [...destinations].map((destination) => JSON.stringify(`${destination}/*`));
  return `(${patterns.join(" ")});webrtc=block;redirects=allow`;
}

/** The policy of the relay page: it runs its own script alone and frames its own origin alone. */
export function proxyCsp(): string {
  // The browser hashes the exact text between the script tags of proxyDocument, so even a space
  // added there would stop the relay from running.
  const digest = createHash("sha256").update(RELAY_SCRIPT).digest("base64");
  return `default-src 'none'; script-src 'sha256-${digest}'; style-src 'unsafe-inline'; frame-src 'self'; connect-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'`;
}

export const proxyDocument = () => `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; overflow: hidden; }</style>
</head>
<body><script>${RELAY_SCRIPT}</script></body>
</html>
`;
