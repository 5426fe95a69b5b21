import { asArray, asRecord, type JsonRecord } from "../../../src/shared/text/json-values.ts";
import type { ToolDefinition } from "../conversation/records.ts";

const COMBINING = ["anyOf", "oneOf", "allOf"];

/**
 * A tool as every provider takes it. Their servers want a plain object at the top of its schema and refuse the
 * whole request otherwise; what had to go is told in words.
 */
export function offerable(tool: ToolDefinition): ToolDefinition {
  const { parameters } = tool;
  const plain = Object.entries(parameters).filter(([key]) => ![...COMBINING, "not", "enum"].includes(key));
  const lost = Object.fromEntries(
    Object.entries(parameters).filter(([key]) => !plain.some(([kept]) => kept === key)),
  );
  if (parameters.type === "object" && Object.keys(lost).length === 0) return tool;
  const branches = COMBINING.flatMap((key) => asArray(lost[key]) ?? []);
  const properties: JsonRecord = Object.assign(
    {},
    ...branches.map((one) => asRecord(asRecord(one)?.properties)),
  );
  const more = Object.keys(lost).length === 0 ? "" : `\nThe arguments must match ${JSON.stringify(lost)}.`;
  return {
    ...tool,
    description: tool.description + more,
    parameters: {
      ...Object.fromEntries(plain),
      type: "object",
      properties: { ...properties, ...asRecord(parameters.properties) },
    },
  };
}
