import type { Store } from "./storage.ts";

const COUNT = "writes";
/** Removed records that every copy has forgotten by now. */
const FORGOTTEN_AFTER = 500;

/** The latest write of a name. Without a value it was removed. */
interface Written {
  name: string;
  value: string | null;
  count: number;
}

/**
 * The browser writes its storage down up to a minute late, and a killed one never does. So whatever is stored goes into
 * a database as well, which is written at once. `recovered` is called when a page has begun without the last writes:
 * the storage has them again, and takes nothing more from this page.
 */
export function lastingStorage(storage: Storage, factory: IDBFactory, recovered: () => void): Store {
  const begun: Record<string, string> = { ...storage };
  const known = Number(begun[COUNT]) || 0;
  let count = known;
  let isOver = false;

  const database = openDatabase(factory).then(async (opened) => {
    const written = await records(opened, "readonly", (store): IDBRequest<Written[]> => store.getAll());
    const missed = written.filter((record) => record.count > known);
    if (missed.length > 0) {
      isOver = true;
      restore(storage, begun, missed);
      recovered();
    }
    for (const { name, value, count } of written) {
      if (value === null && count < known - FORGOTTEN_AFTER) {
        await records(opened, "readwrite", (store) => store.delete(name));
      }
    }
    return opened;
  });
  // Without one the storage lasts as the browser makes it last.
  database.catch(() => {});
  const keep = (name: string, value: string | null) => {
    count++;
    storage.setItem(COUNT, String(count));
    const written: Written = { name, value, count };
    database
      .then(async (opened) => {
        if (!isOver) await records(opened, "readwrite", (store) => store.put(written));
      })
      // The storage itself has it.
      .catch(() => {});
  };

  return {
    get length() {
      return storage.length;
    },
    key: (index) => storage.key(index),
    getItem: (name) => storage.getItem(name),
    setItem(name, value) {
      if (isOver) return;
      storage.setItem(name, value);
      keep(name, value);
    },
    removeItem(name) {
      if (isOver) return;
      storage.removeItem(name);
      keep(name, null);
    },
  };
}

/** What the page has written since it began came from what was not there, and goes. */
function restore(storage: Storage, begun: Record<string, string>, missed: readonly Written[]): void {
  const latest = Math.max(...missed.map(({ count }) => count));
  const entries = new Map<string, string | null>(Object.entries(begun));
  for (const { name, value } of missed) entries.set(name, value);
  entries.set(COUNT, String(latest));
  storage.clear();
  for (const [name, value] of entries) if (value !== null) storage.setItem(name, value);
}

async function openDatabase(factory: IDBFactory): Promise<IDBDatabase> {
  const request = factory.open("written", 1);
  request.onupgradeneeded = () => request.result.createObjectStore("records", { keyPath: "name" });
  return answerOf(request);
}

function records<Answer>(
  database: IDBDatabase,
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<Answer>,
): Promise<Answer> {
  return answerOf(ask(database.transaction("records", mode).objectStore("records")));
}

function answerOf<Answer>(request: IDBRequest<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
