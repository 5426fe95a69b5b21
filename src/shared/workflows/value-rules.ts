import { asRecord, type JsonRecord } from "../text/json-values.ts";
import { boundedUtf8Size } from "../text/utf8-size.ts";

// Each rule answers the value, or throws with the label of the invalid part. The first broken rule is reported.

const FORBIDDEN_KEYS = ["__proto__", "prototype", "constructor"];
const NAME = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
const NAME_LENGTH = 64;

export const isForbiddenKey = (key: string) => FORBIDDEN_KEYS.includes(key);

const invalid = (label: string) => new Error(`Invalid workflow ${label}.`);

export function check(condition: boolean, label: string): asserts condition {
  if (!condition) throw invalid(label);
}

export function record(value: unknown, label: string): JsonRecord {
  const found = asRecord(value);
  check(found !== null && !Object.keys(found).some(isForbiddenKey), label);
  return found;
}

/** A record with all required members and no unknown ones. */
export function shape(
  value: unknown,
  required: readonly string[],
  optional: readonly string[],
  label: string,
): JsonRecord {
  const found = record(value, label);
  const isKnown = (key: string) => required.includes(key) || optional.includes(key);
  check(required.every((key) => Object.hasOwn(found, key)) && Object.keys(found).every(isKnown), label);
  return found;
}

export function text(value: unknown, maximum: number, label: string, { blank = false } = {}): string {
  check(typeof value === "string" && value.length <= maximum && !value.includes("\0"), label);
  check(blank || value.trim() !== "", label);
  return value;
}

export function integer(value: unknown, minimum: number, maximum: number, label: string): number {
  check(Number.isSafeInteger(value) && (value as number) >= minimum && (value as number) <= maximum, label);
  return value as number;
}

export const timestamp = (value: unknown, label: string) => integer(value, 0, Number.MAX_SAFE_INTEGER, label);

export function choice<Choice extends string>(
  value: unknown,
  choices: readonly Choice[],
  label: string,
): Choice {
  check((choices as readonly unknown[]).includes(value), label);
  return value as Choice;
}

export function list(value: unknown, maximum: number, label: string): unknown[] {
  check(Array.isArray(value) && value.length <= maximum, label);
  return value;
}

/** Lowercase words joined by hyphens. */
export function name(value: unknown, label: string): string {
  const found = text(value, NAME_LENGTH, label);
  check(NAME.test(found) && !isForbiddenKey(found), label);
  return found;
}

/** Applies the rule if the member exists. */
export function optional(holder: JsonRecord, key: string, rule: (value: unknown) => unknown): void {
  if (Object.hasOwn(holder, key)) rule(holder[key]);
}

/** Checked before everything else, so that a value that is too large is not examined further. */
export function boundedJson(value: unknown, bytes: number): void {
  let json: string | undefined;
  try {
    json = JSON.stringify(value);
  } catch {
    throw invalid("JSON");
  }
  check(json !== undefined, "record size");
  // A code unit takes at most three bytes, so a text far below the limit need not be counted.
  check(json.length * 3 <= bytes || boundedUtf8Size(json, bytes) !== null, "record size");
}
