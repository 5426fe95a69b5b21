import { asString } from "../text/json-values.ts";

export const SERVER_TRANSPORTS = ["stdio", "http", "sse"] as const;
export type ServerTransport = (typeof SERVER_TRANSPORTS)[number];

/**
 * A connector's stored configuration. All texts may contain references such as "${NAME}". Each step from the form to the
 * agent names the fields that it passes on: a new one has to stand wherever `timeout` does.
 */
export interface McpServerEntry {
  type?: ServerTransport;
  url?: string;
  headers?: Record<string, string>;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  cwd?: string;
  /** In milliseconds. */
  timeout?: number;
  enabled?: false;
}

/** The server's transport; derived from the entry when that has none or a wrong one. */
export function entryTransport(entry: { readonly type?: unknown; readonly url?: unknown }): ServerTransport {
  const { type, url } = entry;
  if (type === "stdio" || type === "http" || type === "sse") return type;
  return asString(url) ? "http" : "stdio";
}
