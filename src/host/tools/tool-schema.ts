import type { JsonRecord } from "../../shared/text/json-values.ts";

// JSON Schemas that describe the tools' arguments to the model. The host still checks every call itself.

/** An object with these properties and no others. */
export function objectSchema(properties: JsonRecord = {}, required: readonly string[] = []): JsonRecord {
  return { type: "object", properties, required, additionalProperties: false };
}

export const textSchema = (minLength: number, maxLength: number, more: JsonRecord = {}): JsonRecord => ({
  type: "string",
  ...(minLength > 0 ? { minLength } : {}),
  maxLength,
  ...more,
});

export const integerSchema = (minimum: number, maximum: number): JsonRecord => ({
  type: "integer",
  minimum,
  maximum,
});

export const choiceSchema = (...choices: string[]): JsonRecord => ({ type: "string", enum: choices });

export const listSchema = (items: JsonRecord, minItems: number, maxItems: number): JsonRecord => ({
  type: "array",
  items,
  minItems,
  maxItems,
});
