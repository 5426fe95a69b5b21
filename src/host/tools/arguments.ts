import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";

/** The arguments of a call, if they are an object without unknown keys. */
export function argumentsWith(
  value: unknown,
  keys: readonly string[],
  failures: { notAnObject: string; unknownKey: string },
): JsonRecord {
  const args = asRecord(value);
  if (!args) throw new Error(failures.notAnObject);
  if (!hasOnlyKeys(args, keys)) throw new Error(failures.unknownKey);
  return args;
}

export function hasOnlyKeys(record: JsonRecord, keys: readonly string[]): boolean {
  return Object.keys(record).every((key) => keys.includes(key));
}

/** The trimmed text, or null when it is blank, too long before trimming, or not a text. */
export function filledText(value: unknown, maximum: number): string | null {
  if (typeof value !== "string" || value.length > maximum) return null;
  return value.trim() || null;
}

export function isIntegerBetween(value: unknown, minimum: number, maximum: number): value is number {
  return Number.isInteger(value) && (value as number) >= minimum && (value as number) <= maximum;
}
