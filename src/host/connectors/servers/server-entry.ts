/*
 * Turns MCP server settings into entries of a known shape and says why a name or an entry can't be
 * used. There are two ways in: `readServerEntry` takes stored data and silently drops members of
 * the wrong type, while `buildMcpServerEntry` takes what the person entered and throws a message
 * for them at the first mistake. Names are checked apart from entries, and `entryProblem` judges
 * the values of an entry that already has its shape.
 */
import { entryTransport, type McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { keyProblem } from "../../gateway/entered-key.ts";
import { FORBIDDEN_JSON_KEYS } from "../../state/json-file.ts";

const MAX_MCP_SERVER_NAME_LENGTH = 100;
const MCP_SERVER_NAME = /^[A-Za-z0-9_.:-]+$/;

/** The usable parts of an entry from a file. */
export function readServerEntry(stored: JsonRecord): McpServerEntry {
  const { headers, env, args, timeout } = stored;
  const url = asString(stored.url);
  const command = asString(stored.command);
  const cwd = asString(stored.cwd);
  // 0, -5, 1.5 and `"30"` all count as no timeout, so a bad number is dropped and the rest of the
  // entry stays usable.
  const hasTimeout = Number.isInteger(timeout) && (asNumber(timeout) ?? 0) > 0;
  // Only known members are copied. `enabled` isn't among them, so the on/off state has to come
  // from the registry.
  return {
    type: entryTransport(stored),
    ...(url !== null && { url }),
    ...(asRecord(headers) && { headers: stringRecord(headers) }),
    ...(command !== null && { command }),
    ...(asArray(args) && { args: textsOf(args) }),
    ...(asRecord(env) && { env: stringRecord(env) }),
    ...(cwd !== null && { cwd }),
    ...(hasTimeout && { timeout: Number(timeout) }),
  };
}

/** The members whose values are texts. */
export function stringRecord(value: unknown): Record<string, string> {
  // `{ A: "x", B: 1 }` becomes `{ A: "x" }`, and a value that isn't a record gives `{}`.
  return Object.fromEntries(
    Object.entries(asRecord(value) ?? {}).filter(
      (pair): pair is [string, string] => typeof pair[1] === "string",
    ),
  );
}

/**
 * Items of another type are removed, not converted, so later ones move up: `["-y", 3, "pkg"]`
 * becomes `["-y", "pkg"]`.
 */
const textsOf = (value: unknown) =>
  (asArray(value) ?? []).filter((item): item is string => typeof item === "string");

/**
 * Returns null for a usable name. The problems are non-empty strings, which lets the registry pass
 * this straight to `some` as a test. A name of 100 characters passes and one of 101 is `long`; a
 * name that fits the pattern is still `invalid` when it is a forbidden JSON key.
 */
export function mcpServerNameProblem(name: string): "empty" | "long" | "invalid" | null {
  if (name === "") return "empty";
  if (name.length > MAX_MCP_SERVER_NAME_LENGTH) return "long";
  return MCP_SERVER_NAME.test(name) && !FORBIDDEN_JSON_KEYS.includes(name) ? null : "invalid";
}

/** A message for the person about the name, or undefined when it is fine. */
export function validateMcpServerName(name: string): string | undefined {
  switch (mcpServerNameProblem(name)) {
    case "empty":
      return t("O nome do servidor não pode ficar vazio.", "The server name cannot be empty.");
    case "long":
      return t(
        `O nome do servidor é longo demais (máximo de ${MAX_MCP_SERVER_NAME_LENGTH} caracteres).`,
        `The server name is too long (${MAX_MCP_SERVER_NAME_LENGTH} characters at most).`,
      );
    case "invalid":
      return t(
        "O nome do servidor só aceita letras, números, hífen, sublinhado, ponto e dois-pontos.",
        "The server name only accepts letters, numbers, hyphen, underscore, dot and colon.",
      );
    case null:
      return undefined;
  }
}

/** The harness would run such a value as a command. */
const isExecutableValue = (value: string) => value.startsWith("!");

const executableProblem = () =>
  t(
    'Valores que começam com "!" seriam executados pelo agente e não são aceitos.',
    'Values that begin with "!" would be executed by the agent and are not accepted.',
  );

/** Why the server can't be used with these values, as a message for the person. */
export function entryProblem(entry: McpServerEntry): string | undefined {
  // Missing parts get empty defaults so that they can be tested alike. A command-like value is
  // reported before a problem with the headers.
  const { url = "", command = "", cwd = "", args = [], env = {}, headers = {} } = entry;
  const values = [url, command, cwd, ...args, ...Object.values(env)];
  if (values.some(isExecutableValue)) return executableProblem();
  return keyProblem(Object.values(headers).join(" "));
}

interface McpEntryOptions {
  url?: string;
  transport?: string;
  headers?: Record<string, string>;
  /** The program, then its arguments. */
  command?: readonly string[];
  env?: Record<string, string>;
  cwd?: string;
  timeout?: number;
  disabled?: boolean;
}

/** A checked entry from what the person entered. */
export function buildMcpServerEntry(options: McpEntryOptions): McpServerEntry {
  const { url = "", command = [], timeout, disabled } = options;
  // Exactly one of the two forms must be filled, with an empty URL or list counting as not given;
  // the next check covers the case of neither.
  if (url !== "" && command.length > 0) {
    throw new Error(
      t(
        "Escolha uma forma: uma URL para servidores remotos ou um comando para stdio.",
        "Pick one form: a URL for remote servers or a command for stdio.",
      ),
    );
  }
  if (url === "" && command.length === 0) {
    throw new Error(
      t("Informe a URL ou o comando stdio do servidor.", "Provide the server's URL or stdio command."),
    );
  }
  // 0 or 2.5 is refused here, whereas `readServerEntry` would just drop it. Leaving the timeout
  // out is fine.
  if (timeout !== undefined && !(Number.isInteger(timeout) && timeout > 0)) {
    throw new Error(
      t(
        "O tempo limite precisa ser um número inteiro de milissegundos.",
        "The timeout must be a whole number of milliseconds.",
      ),
    );
  }
  // `disabled` becomes `enabled: false`, which `saveCustomMcpServer` reads as its default and
  // turns into a place in `disabledServers`.
  return {
    ...(url === "" ? commandEntry(command, options) : remoteEntry(url, options)),
    ...(timeout !== undefined && { timeout }),
    ...(disabled && { enabled: false }),
  };
}

function remoteEntry(url: string, { transport = "http", headers = {} }: McpEntryOptions): McpServerEntry {
  if (!URL.canParse(url)) {
    throw new Error(t(`URL inválida: ${url}`, `Invalid URL: ${url}`));
  }
  const { protocol, href } = new URL(url);
  // Parsing alone isn't enough, as `file:` and other schemes parse too.
  if (protocol !== "http:" && protocol !== "https:") {
    throw new Error(
      t("A URL do servidor MCP precisa ser http ou https.", "The MCP server URL must be http or https."),
    );
  }
  if (transport !== "http" && transport !== "sse") {
    throw new Error(
      t("O transporte de um servidor remoto é http ou sse.", "A remote server's transport is http or sse."),
    );
  }
  return {
    type: transport,
    // Parsing would escape the braces of a reference.
    url: url.includes("${") ? url : href,
    ...(Object.keys(headers).length > 0 && { headers: { ...headers } }),
  };
}

function commandEntry(
  [program = "", ...args]: readonly string[],
  { transport, env = {}, cwd }: McpEntryOptions,
): McpServerEntry {
  // Even `stdio` is refused here; a command must come without a transport.
  if (transport !== undefined) {
    throw new Error(
      t(
        "O transporte vale só para URLs; um comando é sempre stdio.",
        "The transport applies to URLs only; a command is always stdio.",
      ),
    );
  }
  // Just the first character counts: `!ls` is refused, `a!b` passes.
  if ([program, ...args, ...Object.values(env)].some(isExecutableValue)) {
    throw new Error(executableProblem());
  }
  return {
    type: "stdio",
    command: program,
    ...(args.length > 0 && { args }),
    ...(Object.keys(env).length > 0 && { env: { ...env } }),
    ...(cwd && { cwd }),
  };
}
