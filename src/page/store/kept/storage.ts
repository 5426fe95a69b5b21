import type { ReadonlySignal } from "@preact/signals";
import { asRecord } from "../../../shared/text/json-values.ts";

/** A storage like the browser's; undefined where it can't be used. The page works without it. */
export type Store =
  | (Pick<Storage, "getItem" | "setItem" | "removeItem" | "key" | "length"> & {
      /** Why nothing can be stored at the moment. */
      readonly problem?: ReadonlySignal<string | null>;
    })
  | undefined;

/** Stores a record; false when the storage is full or forbidden. */
export function write(storage: Store, name: string, record: object): boolean {
  try {
    storage?.setItem(name, JSON.stringify(record));
    return true;
  } catch {
    return false;
  }
}

export function readRecord(storage: Store, name: string): Record<string, unknown> {
  try {
    return asRecord(JSON.parse(storage?.getItem(name) ?? "{}")) ?? {};
  } catch {
    return {};
  }
}
