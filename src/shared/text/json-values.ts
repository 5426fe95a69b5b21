// Typed access to unchecked values; none of these functions throws.

export type JsonRecord = Record<string, unknown>;

/** The parsed text; undefined when it is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function asRecord(value: unknown): JsonRecord | null {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as JsonRecord) : null;
}

/** The value if it is a record with exactly these keys, given in alphabetical order. */
export function recordOfExactly(value: unknown, keys: readonly string[]): JsonRecord | undefined {
  const record = asRecord(value);
  return record && Object.keys(record).sort().join() === keys.join() ? record : undefined;
}

export function asArray(value: unknown): unknown[] | null {
  return Array.isArray(value) ? value : null;
}

/** A non-empty text, or null. */
export function asString(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

export function asNumber(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

export function asBoolean(value: unknown): boolean | null {
  return typeof value === "boolean" ? value : null;
}

/** The text itself, possibly empty; "" for other values. */
export function str(value: unknown): string {
  return typeof value === "string" ? value : "";
}
