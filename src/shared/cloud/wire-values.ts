import { asArray, asNumber, asRecord, type JsonRecord } from "../text/json-values.ts";

class Unreadable extends Error {}

/** A reader that answers the whole record, or null as soon as one of its values can't be read. */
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

/** For use inside a `recordReader`, as are the next two. */
export function needed<T>(value: T | null | undefined): T {
  if (value === null || value === undefined) throw new Unreadable();
  return value;
}

/** A value that may be absent, but not of another kind. */
export const nullable = <T>(value: unknown, read: (value: unknown) => T | null): T | null =>
  value === undefined || value === null ? null : needed(read(value));

/** Every entry of a list, in which no id stands twice. */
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
