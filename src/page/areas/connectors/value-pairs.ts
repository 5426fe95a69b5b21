import {
  isSecretHeader,
  isSecretVariable,
  secretVariableName,
} from "../../../shared/connectors/secret-names.ts";
import { MCP_SECRET_PLACEHOLDER } from "../../../shared/settings/protocol-constants.ts";

/** A header or environment variable in the form. */
export interface ValuePair {
  name: string;
  /** "" while the stored value is kept. */
  value: string;
  /** The stored value in a form that can be shown: a mask, or a reference to the secret. */
  kept?: string;
  /** The name under which the host recognises the mask. */
  maskedAs?: string;
}

export type PairKind = "headers" | "env";

export const isSecretPair = (kind: PairKind, { name, kept }: ValuePair) =>
  kept !== undefined || (kind === "headers" ? isSecretHeader(name) : isSecretVariable(name));

/** Whether the stored value is kept because no other was entered. */
export const isKept = ({ name, kept, maskedAs }: ValuePair) =>
  kept !== undefined && (maskedAs === undefined || maskedAs === name.trim());

export function pairsOf(kind: PairKind, record: Record<string, string> = {}): ValuePair[] {
  return Object.entries(record).map(([name, value]) => {
    const isHidden = isSecretPair(kind, { name, value }) || value.includes("${");
    if (!isHidden) return { name, value };
    return { name, value: "", kept: value, ...(value === MCP_SECRET_PLACEHOLDER && { maskedAs: name }) };
  });
}

/** The pairs as a record; secrets are moved into variables and leave a reference. */
export function recordOf(kind: PairKind, server: string, pairs: readonly ValuePair[]) {
  const record: Record<string, string> = {};
  const variables: Record<string, string> = {};
  for (const pair of pairs) {
    const { value, kept = "" } = pair;
    const name = pair.name.trim();
    if (name === "") continue;
    if (value === "" && isKept(pair)) record[name] = kept;
    else if (isSecretPair(kind, { name, value }) && value !== "" && !value.includes("${")) {
      const variable = secretVariableName(server, name);
      record[name] = `\${${variable}}`;
      variables[variable] = value;
    } else record[name] = value;
  }
  return { record, variables };
}
