import { signal } from "@preact/signals";
import { LEFT_BY_ANOTHER } from "../../../shared/protocol/ipc-protocol.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import type { Store } from "./storage.ts";

const MOST_CHARACTERS = 4_000_000;
const AGAIN_AFTER_MS = 3000;
/** Marks data in the browser's own storage, where older data may still be. */
const EARLIER_COUNT = "writes";

/**
 * Stores the page's data with the host's state. The browser has a separate storage for each window open at the same
 * time, so none would see what another has written.
 */
export function hostStorage({ bootstrap, request }: Pick<Host, "bootstrap" | "request">): NonNullable<Store> {
  const kept = new Map(Object.entries(bootstrap.kept ?? {}));
  const problem = signal<string | null>(null);
  let isDue = false;
  const tell = async (name: string, value: string | null) => {
    try {
      await request("app/window/keep", { name, value });
      problem.value = null;
    } catch (error) {
      problem.value = errorMessage(error);
      if (isDue) return;
      isDue = true;
      // The host still has all values, and stores them together once the disk has room.
      setTimeout(() => {
        isDue = false;
        void tell(name, kept.get(name) ?? null);
      }, AGAIN_AFTER_MS);
    }
  };
  return {
    problem,
    get length() {
      return kept.size;
    },
    key: (index) => [...kept.keys()][index] ?? null,
    getItem: (name) => kept.get(name) ?? null,
    setItem(name, value) {
      if (value.length > MOST_CHARACTERS) throw new Error("It is too long to be kept.");
      kept.set(name, value);
      void tell(name, value);
    },
    removeItem(name) {
      if (kept.delete(name)) void tell(name, null);
    },
  };
}

/** Moves data from the browser's storage to the host's. */
export function carryOver(browser: Storage, storage: NonNullable<Store>): void {
  if (browser.getItem(EARLIER_COUNT) === null) return;
  for (const [name, value] of Object.entries({ ...browser })) {
    const isTaken = storage.getItem(name) !== null;
    if (name !== EARLIER_COUNT) storage.setItem(isTaken ? `${LEFT_BY_ANOTHER}0 ${name}` : name, value);
  }
  browser.clear();
  indexedDB.deleteDatabase("written");
}
