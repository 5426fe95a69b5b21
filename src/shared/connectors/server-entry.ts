import { asString } from "../text/json-values.ts";

export const SERVER_TRANSPORTS = ["stdio", "http", "sse"] as const;
export type ServerTransport = (typeof SERVER_TRANSPORTS)[number];

/** One connector's server as it is written down. Any text in it may hold references such as "${NAME}". */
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

/** How a server is reached, also when its entry does not say so or says it wrongly. */
export function entryTransport(entry: { readonly type?: unknown; readonly url?: unknown }): ServerTransport {
  const { type, url } = entry;
  if (type === "stdio" || type === "http" || type === "sse") return type;
  return asString(url) ? "http" : "stdio";
}
