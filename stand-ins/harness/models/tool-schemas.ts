import { createHash } from "node:crypto";
import { asArray, asRecord, type JsonRecord } from "../../../src/shared/text/json-values.ts";
import type { ToolDefinition } from "../conversation/records.ts";

/**
 * Converts a tool's name to a form that every provider accepts. Those of connectors may be too long, and models may
 * invent names.
 */
export function offeredName(name: string): string {
  if (/^[\w-]{1,64}$/.test(name)) return name;
  const digest = createHash("sha256").update(name).digest("hex").slice(0, 8);
  return `${name.replace(/[^\w-]/g, "_").slice(0, 55)}_${digest}`;
}

const COMBINING = ["anyOf", "oneOf", "allOf"];

/**
 * Converts a tool to a form that every provider accepts. The top level of its schema must be a plain object with
 * properties, or the server refuses the whole request. Removed parts are described in the text.
 */
export function offerable({ name, description, parameters }: ToolDefinition): ToolDefinition {
  const plain = Object.entries(parameters).filter(([key]) => ![...COMBINING, "not", "enum"].includes(key));
  const lost = Object.fromEntries(
    Object.entries(parameters).filter(([key]) => !plain.some(([kept]) => kept === key)),
  );
  const branches = COMBINING.flatMap((key) => asArray(lost[key]) ?? []);
  const properties: JsonRecord = Object.assign(
    {},
    ...branches.map((one) => asRecord(asRecord(one)?.properties)),
  );
  const more = Object.keys(lost).length === 0 ? "" : `\nThe arguments must match ${JSON.stringify(lost)}.`;
  return {
    name: offeredName(name),
    description: description + more,
    parameters: {
      ...Object.fromEntries(plain),
      type: "object",
      properties: { ...properties, ...asRecord(parameters.properties) },
    },
  };
}
