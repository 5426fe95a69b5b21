import { entryTransport } from "../../../shared/connectors/server-entry.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { type Environment, scrubHarnessEnvironment } from "../../harness/child/command/environment.ts";
import { inheritedEnvironment } from "../protocol/outside-project.ts";
import { networkTransport } from "./network-transport.ts";
import { stdioTransport } from "./stdio-transport.ts";

const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_TIMEOUT_MS = 120_000;

/** An open connection to a server. */
export interface Transport {
  request(method: string, params?: JsonRecord): Promise<unknown>;
  notify(method: string): Promise<void>;
}

export interface TransportOptions {
  /** In milliseconds, for each request. */
  timeout: number;
  /** The same until a program has answered for the first time, if that differs. */
  firstTimeout?: number;
  stringIds: boolean;
  /** Aborted by either side to end the connection, and with it the server's program, if it has one. */
  closing: AbortController;
}

/**
 * Connects to a server as a child's file describes it. `cwd` is the child's folder. A program gets `installMs` for its
 * first answer, if that is more than the time for each request.
 */
export async function connect(
  entry: JsonRecord,
  cwd: string,
  closing: AbortController,
  installMs = 0,
): Promise<Transport> {
  const { auth, oauth, requestIdFormat = "number" } = entry;
  if (oauth !== undefined || (auth !== undefined && asRecord(auth)?.type !== "apikey")) {
    throw new Error(
      "Managed MCP OAuth is unavailable for restricted children; configure explicit environment credentials or headers",
    );
  }
  if (requestIdFormat !== "number" && requestIdFormat !== "string") {
    throw new Error("Unsupported MCP request ID format");
  }
  const timeout = timeoutFor(entry.timeout);
  const firstTimeout = Math.max(timeout, installMs);
  const options = { timeout, firstTimeout, stringIds: requestIdFormat === "string", closing };
  const env = inheritedEnvironment();
  switch (transportOf(entry)) {
    case "stdio": {
      const own = stringMap(entry.env, "Invalid MCP environment");
      const additions = configuredValues(own, entry.envPolicy === "literal", env);
      return stdioTransport(entry, cwd, { ...env, ...additions }, options);
    }
    case "http":
    case "sse": {
      const own = stringMap(entry.headers, "Invalid MCP headers");
      const headers = configuredValues(own, entry.headerPolicy === "origin-locked", env);
      return networkTransport(entry, headers, options);
    }
  }
}

/** Replaces references to environment variables by their values, except in fields that are meant literally. */
export function expandEnvironment(value: unknown, env: Environment = scrubHarnessEnvironment()): unknown {
  if (typeof value === "string") {
    return value.replace(
      /\$\{([A-Za-z_][A-Za-z0-9_]*)(?::-([^}]*))?\}/g,
      (reference, name: string, fallback: string | undefined) => env[name] ?? fallback ?? reference,
    );
  }
  if (Array.isArray(value)) return value.map((item) => expandEnvironment(item, env));
  const record = asRecord(value);
  if (!record) return value;
  const isLiteral = (name: string) =>
    (name === "env" && record.envPolicy === "literal") ||
    (name === "headers" && record.headerPolicy === "origin-locked");
  return Object.fromEntries(
    Object.entries(record).map(([name, member]) => [
      name,
      isLiteral(name) ? member : expandEnvironment(member, env),
    ]),
  );
}

function transportOf(entry: JsonRecord) {
  const { type, command } = entry;
  if (type === undefined) return command ? "stdio" : entryTransport(entry);
  if (type === "stdio" || type === "http" || type === "sse") return type;
  throw new Error(`Unsupported MCP transport: ${type}`);
}

function timeoutFor(value: unknown): number {
  if (value === undefined) return DEFAULT_TIMEOUT_MS;
  if (typeof value !== "number" || !Number.isFinite(value) || value < 0) {
    throw new Error("Invalid MCP request timeout");
  }
  return value === 0 ? MAX_TIMEOUT_MS : Math.min(value, MAX_TIMEOUT_MS);
}

function stringMap(value: unknown, problem: string): Record<string, string> {
  const record = value === undefined ? {} : asRecord(value);
  if (!record || !Object.values(record).every((member) => typeof member === "string"))
    throw new Error(problem);
  return record as Record<string, string>;
}

/** Replaces values that name a variable of the environment by its value, and drops empty ones. */
function configuredValues(
  values: Record<string, string>,
  literal: boolean,
  env: Environment,
): Record<string, string> {
  if (literal) return values;
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => {
      if (value.startsWith("!")) {
        throw new Error(
          "MCP shell-derived credentials are unavailable for restricted children; use environment variables",
        );
      }
      const configured = env[value] || value;
      return configured === "" ? [] : [[name, configured] as const];
    }),
  );
}
