import { asArray, asNumber, asRecord, type JsonRecord } from "../text/json-values.ts";

class Unreadable extends Error {}

/** A reader for records; it answers null if any value is invalid. */
export function recordReader<T>(read: (record: JsonRecord) => T): (value: unknown) => T | null {
  return (value) => {
    const record = asRecord(value);
    try {
      return record && read(record);
    } catch (error) {
      if (error instanceof Unreadable) return null;
      throw error;
    }
  };
}

/**
 * The value; makes the surrounding `recordReader` answer null when it is missing. The next two are for use in one
 * too.
 */
export function needed<T>(value: T | null | undefined): T {
  if (value === null || value === undefined) throw new Unreadable();
  return value;
}

/** The value, or null when it is missing; another type is invalid. */
export const nullable = <T>(value: unknown, read: (value: unknown) => T | null): T | null =>
  value === undefined || value === null ? null : needed(read(value));

/** All entries of a list; two with the same id are invalid. */
export function listOf<T>(
  value: unknown,
  read: (value: unknown) => T | null,
  idOf: (entry: T) => number,
): T[] {
  const entries = needed(asArray(value)).map((entry) => needed(read(entry)));
  if (new Set(entries.map(idOf)).size < entries.length) throw new Unreadable();
  return entries;
}

export function positiveInteger(value: unknown): number | null {
  const number = asNumber(value);
  return number !== null && Number.isInteger(number) && number > 0 ? number : null;
}
