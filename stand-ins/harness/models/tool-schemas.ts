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
      ...asRecord(current(Object.fromEntries(plain))),
      type: "object",
      properties: current({ ...properties, ...asRecord(parameters.properties) }),
    },
  };
}

/** Describes the arguments only in the text, for a server that refuses the schema. */
export function withoutSchema({ name, description, parameters }: ToolDefinition): ToolDefinition {
  return {
    name,
    description: `${description}\nThe arguments must match ${JSON.stringify(parameters)}.`,
    parameters: { type: "object", properties: {} },
  };
}

/** Moves too long descriptions of tools into a text for the instructions. */
export function withShortDescriptions(
  tools: readonly ToolDefinition[],
  longest = Number.POSITIVE_INFINITY,
): { tools: ToolDefinition[]; moved: string } {
  let moved = "";
  const short = tools.map((tool) => {
    if (tool.description.length <= longest) return tool;
    moved += `\n\nThe tool \`${tool.name}\`: ${tool.description}`;
    return { ...tool, description: "Your instructions describe this tool." };
  });
  return { tools: short, moved };
}

/** These were boolean in older versions of JSON Schema. */
const ONCE_BOOLEAN = new Set(["exclusiveMinimum", "exclusiveMaximum", "required"]);

/** Converts the parts of a schema to the current version of JSON Schema, with a description for the items of each list. */
function current(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(current);
  const schema = asRecord(value);
  if (!schema) return value;
  const kept = Object.entries(schema).filter(
    ([key, one]) => !(ONCE_BOOLEAN.has(key) && typeof one === "boolean"),
  );
  const converted: JsonRecord = Object.fromEntries(kept.map(([key, one]) => [key, current(one)]));
  const { type, items } = converted;
  if (Array.isArray(items)) converted.items = { anyOf: items };
  else if ([type].flat().includes("array")) converted.items ??= {};
  return converted;
}
