import { isSecretHeader, isSecretVariable } from "../../../shared/connectors/secret-names.ts";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { stringRecord } from "./server-entry.ts";

// Parts of an address that look like a secret and must not be shown.

const SECRET_QUERY = /([?&][^=&#]*(?:key|token|secret|password|auth)[^=&#]*=)[^&#]*/gi;

/** The names of headers that hold a secret itself and not a reference to a variable. */
export const literalSecretHeaderNames = ({ headers }: JsonRecord | McpServerEntry) =>
  literalNames(headers, isSecretHeader);

export const literalSecretEnvNames = (env: unknown) => literalNames(env, isSecretVariable);

const literalNames = (record: unknown, isSecret: (name: string) => boolean) =>
  Object.entries(asRecord(record) ? stringRecord(record) : {})
    .filter(([name, value]) => value !== "" && !value.includes("${") && isSecret(name))
    .map(([name]) => name);

/** The server's address or command for a person to read, without secrets. */
export function serverTarget({ url = "", command = "", args = [] }: McpServerEntry): string {
  if (url === "") return [command, ...args].filter((part) => part !== "").join(" ");
  if (!URL.canParse(url)) return url.replace(SECRET_QUERY, "$1…").replace(/\?.*$/s, "");
  const shown = new URL(url);
  shown.search = "";
  shown.username = "";
  shown.password = "";
  return shown.href;
}
